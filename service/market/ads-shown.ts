import type { AdPlace, AdReply } from "../../contract/ads.ts"
import type { UserRecord } from "../base/accounts.ts"
import { DAY } from "../base/clock.ts"
import { badInput, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { channelOwner } from "../chats/channel-access.ts"
import { OWNER_SHARE } from "../chats/channel-records.ts"
import type { ChatRecord } from "../chats/chat-records.ts"
import { isAdmin } from "../chats/chat-rights.ts"
import { chatStore } from "../chats/chat-store.ts"
import { give, spendHeld } from "../people/balances.ts"
import { adStore, type CampaignRecord, endCampaign, viewPrice } from "./ads-records.ts"

/** The same window comes back to the same person only after so long. */
const POPUP_REST_MS = 3 * DAY
const REASONS = ["spam", "scam", "illegal", "nudity", "violence", "other"]

/** The place as it is paid for: a channel's feed, with that channel, or a place of the app. */
type Spot = { place: "channels"; chat: ChatRecord } | { place: "board" | "popup" }

/** What people see of the advertisements, and what it costs whoever has bought them. */
export function adsShown(app: Service) {
  const { http, clock, accounts, state } = app
  const { campaigns, views, viewsOf } = adStore(app)
  const store = chatStore(app)

  const viewId = ({ id }: CampaignRecord, user: UserRecord, place: AdPlace) =>
    `${id}:${user.id}:${place}:${clock.stamp().slice(0, 10)}`

  /** Asked before an advertisement is shown, and again before its view is paid: anybody can report one. */
  const mayShow = (campaign: CampaignRecord, user: UserRecord, spot: Spot): boolean => {
    const { status, user_id, places, adult, categories, held, speed } = campaign
    if (status !== "active" || user_id === user.id || !places.includes(spot.place)) return false
    if (held.sum < viewPrice(spot.place, speed)) return false
    if (accounts.isPremium(user) || (adult && !user.adult)) return false
    if (spot.place !== "channels") return !adult
    const { channel } = spot.chat
    return channel?.adult === adult && (categories.length === 0 || categories.includes(channel.category))
  }

  const channelSpot = (user: UserRecord, chatId: unknown): Spot | null => {
    const me = store.member(Number(chatId), user.id)
    const chat = me && store.chats.get(me.chat_id)
    return chat?.channel?.ads_enabled && !isAdmin(me!) ? { place: "channels", chat } : null
  }
  const appSpot = (place: unknown): Spot | null => (place === "board" || place === "popup" ? { place } : null)

  /** Who pays more is shown first; what was seen today comes after what wasn't. */
  const pick = (user: UserRecord, spot: Spot | null, isLeftOut = (_: CampaignRecord) => false): AdReply => {
    if (!spot) return { ad: null }
    const isSeen = (campaign: CampaignRecord) => Number(views.get(viewId(campaign, user, spot.place)) !== undefined)
    const [ad] = campaigns
      .filter((campaign) => mayShow(campaign, user, spot) && !isLeftOut(campaign))
      .sort((a, b) => isSeen(a) - isSeen(b) || b.speed - a.speed || a.views - b.views)
    if (!ad) return { ad: null }
    const { id, title, text, url, button, image } = ad
    return { ad: { id, title, text, url, button, ...(spot.place === "popup" && { image, sponsored: true }) } }
  }

  http.get("/api/ads/serve", ({ user, query }) => pick(user, channelSpot(user, query.chat_id)))
  http.get("/api/ads/slot", ({ user, query }) => pick(user, query.place === "popup" ? null : appSpot(query.place)))
  http.get("/api/ads/popup", ({ user }): AdReply => {
    const popups = viewsOf(user.id).filter(({ place }) => place === "popup")
    const today = clock.stamp().slice(0, 10)
    if (popups.some(({ at }) => at.startsWith(today))) return { ad: null }
    const rested = clock.stamp(-POPUP_REST_MS)
    return pick(user, appSpot("popup"), ({ id }) => popups.some((view) => view.campaign_id === id && view.at > rested))
  })

  const countView = (campaign: CampaignRecord, user: UserRecord, spot: Spot) => {
    const id = viewId(campaign, user, spot.place)
    if (views.get(id)) return
    const price = viewPrice(spot.place, campaign.speed)
    views.put({ id, campaign_id: campaign.id, user_id: user.id, place: spot.place, at: clock.stamp() })
    campaigns.put(Object.assign(campaign, { views: campaign.views + 1, held: spendHeld(campaign.held, price) }))
    if (spot.place === "channels") {
      const share = { sum: Math.round(price * OWNER_SHARE), type: "ad_view", chat_id: spot.chat.id } as const
      give(app, channelOwner(app, spot.chat), share)
    }
    // Not enough for one more view anywhere.
    const cheapest = Math.min(...campaign.places.map((place) => viewPrice(place, campaign.speed)))
    if (campaign.held.sum < cheapest) endCampaign(app, campaign, { status: "finished", end_reason: "budget" })
  }
  const hear = (user: UserRecord, spot: Spot | null, { campaign_id, kind }: Record<string, unknown>) => {
    const campaign = campaigns.get(Number(campaign_id))
    if (!campaign || !spot) return
    if (kind === "view" && mayShow(campaign, user, spot)) countView(campaign, user, spot)
    // Also when that view was the last one that the budget had.
    if (kind === "click" && views.get(viewId(campaign, user, spot.place))) {
      campaigns.put(Object.assign(campaign, { clicks: campaign.clicks + 1 }))
    }
  }
  http.post("/api/ads/event", ({ user, body }) => hear(user, channelSpot(user, body.chat_id), body))
  http.post("/api/ads/slot/event", ({ user, body }) => hear(user, appSpot(body.place), body))

  const reports = state.table<{ id: string; campaign_id: number; user_id: number; reason: string }>("ad_reports")
  http.post("/api/ads/report", ({ user, body }) => {
    const campaign = campaigns.get(Number(body.campaign_id))
    if (!campaign) throw notFound("Этой рекламы уже нет")
    const reason = String(body.reason)
    if (!REASONS.includes(reason)) throw badInput("Выберите причину")
    reports.put({ id: `${campaign.id}:${user.id}`, campaign_id: campaign.id, user_id: user.id, reason })
  })
}
