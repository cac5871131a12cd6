// Sums are in whole units of the currency.

/** Where advertisements are shown. */
export type AdPlace = "channels" | "board" | "popup"

/** An advertisement as people see it. */
export interface ServedAd {
  /** Id of its campaign. */
  id: number
  title: string
  text: string
  /** "@name", "https://…", in a window also "product:<key>". */
  url: string
  button?: string | null
  image?: string | null
  /** Somebody has paid for it. */
  sponsored?: boolean
}

/** GET "/api/ads/serve", "/api/ads/slot" and "/api/ads/popup" */
export interface AdReply {
  ad: ServedAd | null
}

/** POST "/api/ads/event" and "/api/ads/slot/event" */
export interface AdEvent {
  campaign_id: number
  chat_id?: number
  place?: string
  kind: "view" | "click"
}

export interface AdCampaign {
  id: number
  title: string
  text: string
  url: string
  button: string | null
  adult: boolean
  places: AdPlace[]
  /** Keys of channel topics; none: all channels. */
  categories: string[]
  image: string | null
  /** The most that may be spent: frozen when the campaign is made. */
  budget: number
  spent: number
  /** What came back after a refusal or a stop. */
  returned: number
  views: number
  clicks: number
  /** Clicks a view, in percent. */
  ctr: number
  status: "review" | "active" | "paused" | "rejected" | "finished"
  end_reason?: "stopped" | "budget" | null
  /** Why it was rejected. */
  review_note?: string | null
}

export interface AdsConfig {
  min_budget: number
  /** The places that can be bought. */
  places: Partial<Record<AdPlace, boolean>>
  /** In the order in which they are offered. */
  plain_places: AdPlace[]
  adult_places: AdPlace[]
  /** Prices of 1000 views at speed 1. */
  place_min: Partial<Record<AdPlace, number>>
  /** The price of 1000 views in a place that has none of its own. */
  min_cpm: number
  speeds: number[]
  owner_share_pct?: number
  can_adult: boolean
  /** New campaigns start without a moderator. */
  auto_approve: boolean
}

/** GET "/api/ads/campaigns" */
export interface CampaignsReply {
  campaigns: AdCampaign[]
  config: AdsConfig
  /** Channel topics: key and label. */
  categories: [key: string, label: string][]
}

/** POST "/api/ads/campaigns" */
export interface CampaignRequest
  extends Pick<AdCampaign, "title" | "text" | "url" | "button" | "adult" | "categories" | "places" | "image"> {
  speed: number
  budget: number
  /** What 1000 views in each of the places may cost, at that speed: dearer ones aren't shown. */
  expected_price?: number
}

export interface CampaignReply {
  campaign?: AdCampaign
}

/** GET "/api/ads/forecast": showings a day, by place. */
export interface AdForecast {
  places: Partial<Record<AdPlace, { views?: number; people?: number; channels?: number }>>
}

/** POST "/api/ads/image" */
export interface AdImageReply {
  url: string
}
