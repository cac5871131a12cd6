import type { AdCampaign, AdPlace, AdsConfig } from "../../contract/ads.ts"
import type { ServerTime } from "../../contract/common.ts"
import type { UserRecord } from "../base/accounts.ts"
import { type Service, shared } from "../base/service.ts"
import { OWNER_SHARE } from "../chats/channel-records.ts"
import { type Held, MILLION, NOTHING, refund } from "../people/balances.ts"

type Shown = "title" | "text" | "url" | "button" | "adult" | "places" | "categories" | "image"
type Fate = "views" | "clicks" | "status" | "end_reason" | "review_note"

export interface CampaignRecord extends Pick<AdCampaign, "id" | Shown | Fate> {
  user_id: number
  speed: number
  /** Millionths. */
  budget: number
  returned: number
  /** What is left of the budget. */
  held: Held
  created_at: ServerTime
}

/** Somebody has seen an advertisement: paid once a person, place and day. */
export interface ViewRecord {
  /** "<campaign>:<person>:<place>:<day>" */
  id: string
  campaign_id: number
  user_id: number
  place: AdPlace
  at: ServerTime
}

export const adStore = shared(({ state }) => {
  const campaigns = state.table<CampaignRecord>("ad_campaigns")
  const views = state.table<ViewRecord>("ad_views")
  return {
    campaigns,
    views,
    ofUser: campaigns.index(({ user_id }) => user_id),
    viewsOf: views.index(({ user_id }) => user_id),
  }
})

const PLACES: Record<AdPlace, number> = { channels: 2, board: 1, popup: 3 }
export const LEAST_BUDGET = 1

export const configFor = (user: UserRecord): AdsConfig => ({
  min_budget: LEAST_BUDGET,
  places: { channels: true, board: true, popup: true },
  plain_places: ["channels", "board", "popup"],
  adult_places: ["channels"],
  place_min: PLACES,
  min_cpm: 1,
  speeds: [1, 2, 4],
  owner_share_pct: OWNER_SHARE * 100,
  can_adult: user.adult === true,
  auto_approve: false,
})

/** Of one view, in millionths. */
export const viewPrice = (place: AdPlace, speed: number) => (PLACES[place] * speed * MILLION) / 1000

export const isLive = ({ status }: CampaignRecord) => status === "review" || status === "active" || status === "paused"

/** What was not spent goes back, to the last millionth, as long as there is somebody to have it. */
export function endCampaign(
  app: Service,
  campaign: CampaignRecord,
  outcome: Pick<CampaignRecord, "status" | "end_reason" | "review_note">,
) {
  const { held, user_id, title } = campaign
  adStore(app).campaigns.put(Object.assign(campaign, outcome, { returned: held.sum, held: NOTHING }))
  if (app.accounts.users.get(user_id)) refund(app, user_id, held, { type: "ad_refund", note: title })
}
