import type { ServerTime } from "./common.ts"

/** GET "/api/vlm/premium" */
export interface PremiumStatus {
  active: boolean
  until: ServerTime | null
  /** A member of the team: Premium without end. */
  staff: boolean
  price_vlm_month: number
  /** What it brings, one advantage each. */
  perks: string[]
}

/** The phone apps that look like something else. */
export type AppDisguise = "calculator" | "notes"

/** GET "/api/vlm/premium/apk": false where the file is not published. */
export interface DisguisedAppsReply {
  skins: Partial<Record<AppDisguise, boolean>>
}

/** GET "/api/vlm/premium/apk-link?skin=…" */
export interface DisguisedAppLinkReply {
  /** A path on the mirror that was asked. */
  url: string
}
