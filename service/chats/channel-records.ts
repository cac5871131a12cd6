/*
 * Keeps the comments under posts and adds up what a channel has earned. Both sums of earnings read
 * the balance entries through one index by chat, so no second tally has to be kept in step with
 * the payments. Entries are in millionths, and the results in whole units.
 */
import type { ChannelStats } from "../../contract/channels.ts"
import type { PaidStats } from "../../contract/chat.ts"
import type { ServerTime } from "../../contract/common.ts"
import { DAY } from "../base/clock.ts"
import { type Service, shared } from "../base/service.ts"
import { balanceEntries, MILLION } from "../people/balances.ts"

export interface CommentRecord {
  id: number
  chat_id: number
  post_id: number
  user_id: number
  text: string
  reply_to?: number
  created_at: ServerTime
}

export const commentStore = shared((app) => {
  const comments = app.state.table<CommentRecord>("comments")
  return { comments, ofPost: comments.index((comment) => comment.post_id) }
})

export const commentCount = (app: Service, postId: number) => commentStore(app).ofPost(postId).length

const entriesOf = shared((app) => balanceEntries(app).index((entry) => entry.chat_id))

/** Of every payment in a channel, and of every advertisement seen there. */
export const OWNER_SHARE = 0.7

/** What the advertisements in the channel have brought its owner. */
export function adStats(app: Service, chatId: number): NonNullable<ChannelStats["ads"]> {
  // Stamps are strings that sort by time, so plain comparison finds the last 30 days.
  const start = app.clock.stamp(-30 * DAY)
  const views = entriesOf(app)(chatId).filter(({ type }) => type === "ad_view")
  const earned = (entries: typeof views) => entries.reduce((sum, entry) => sum + entry.sum, 0) / MILLION
  return {
    views: views.length,
    earned: earned(views),
    earned_30d: earned(views.filter(({ at }) => at >= start)),
    owner_share_pct: OWNER_SHARE * 100,
  }
}

/** What the channel has brought its owner. */
export function paidStats(app: Service, chatId: number): PaidStats {
  const month = { total: 0, subscriptions: 0, posts: 0, privates: 0, private_minutes: 0, tips: 0 }
  const all = { total: 0 }
  // Kinds of entries and the fields they count under. An entry of another kind, or with none, is
  // left out.
  const kinds = { subscription: "subscriptions", post: "posts", private: "privates", tip: "tips" } as const
  const start = app.clock.stamp(-30 * DAY)
  for (const { sum, kind, at } of entriesOf(app)(chatId)) {
    const name = kinds[kind as keyof typeof kinds]
    // Only money that came in counts. A subscription for 10 gives the owner an entry of 7,000,000,
    // which adds 7 here.
    if (sum <= 0 || !name) continue
    all.total += sum / MILLION
    // The total of all time is already raised at this point; older entries just stay out of the
    // month.
    if (at < start) continue
    month[name] += sum / MILLION
    month.total += sum / MILLION
  }
  const now = app.clock.stamp()
  // A missing or cleared date becomes an empty string, which sorts before every stamp, so it is no
  // active subscription.
  const subscribers = app.state
    .table<{ id: string; chat_id: number; sub_until?: ServerTime | null }>("chat_members")
    .filter((member) => member.chat_id === chatId && (member.sub_until ?? "") > now)
  return { active_subs: subscribers.length, month, all }
}
