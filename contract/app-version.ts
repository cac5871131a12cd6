/** GET "/api/app/version": the newest version of the client. */
export interface AppVersionInfo {
  /** Build number of the Android package. */
  code: number
  /** Empty where versions have none. */
  name: string
  notes: string[]
  /** Older builds have to update. */
  min_code: number
  /** Path of the Android package on each mirror. */
  apk?: string
}
