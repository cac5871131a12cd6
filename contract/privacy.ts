/** GET "/api/privacy", as far as notifications ask. */
export interface PrivacyReply {
  /** Missing means "show". */
  notify_text?: "show" | "hide"
  /** "HH:MM" in the person's own time; null: no quiet hours. */
  quiet_from?: string | null
  quiet_to?: string | null
  /** Minutes east of UTC. */
  tz_min?: number
}
