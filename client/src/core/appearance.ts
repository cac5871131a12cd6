export interface AppSettings {
  theme?: string
  textSize?: string
  wallpaper?: string
  /** Media of ordinary chats leave the server once every recipient has them. */
  mediaStorage: "device"
  [key: string]: unknown
}
