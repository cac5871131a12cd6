import type { User } from "./user.ts"

export type WhoMayCall = "all" | "contacts" | "nobody"

/** GET "/api/privacy" */
export interface PrivacyReply {
  /** Who sees when the person is online; missing means "all". */
  last_seen?: "all" | "nobody"
  calls_audio?: WhoMayCall
  /** Never freer than `calls_audio`. */
  calls_video?: WhoMayCall
  /** People who may always or never call, the newest first. */
  always?: User[]
  never?: User[]
  /** Missing means "show". */
  notify_text?: "show" | "hide"
  /** "HH:MM" in the person's own time; null: no quiet hours. */
  quiet_from?: string | null
  quiet_to?: string | null
  /** Minutes east of UTC. */
  tz_min?: number
}
