/*
 * Gives a channel's administrators its figures, worked out afresh at each request from the
 * members, the posts and the times at which readers saw them. System messages are left out before
 * anything is counted, so they weigh on neither the averages nor the recent posts.
 */
import type { ChannelStats } from "../../contract/channels.ts"
import type { ServerTime } from "../../contract/common.ts"
import { DAY } from "../base/clock.ts"
import type { Service } from "../base/service.ts"
import { enterAsAdmin } from "./channel-access.ts"
import { adStats } from "./channel-records.ts"
import { chatStore } from "./chat-store.ts"
import { viewsOf } from "./chat-views.ts"

export function channelStats(app: Service) {
  const { http, clock } = app
  const store = chatStore(app)

  http.get("/api/channels/:id{[0-9]+}/stats", (call): ChannelStats => {
    const { chat } = enterAsAdmin(app, call)
    const members = store.membersOf(chat.id)
    const posts = store.lineOf(chat.id).filter(({ type }) => type !== "system")
    // One pair of reader and time for each post seen: somebody who saw three posts is here three
    // times.
    const views = posts.flatMap(({ seen_at = {} }) => Object.entries(seen_at))
    const readersSince = (days: number) => {
      const start = clock.stamp(-days * DAY)
      // The set makes those three views one reader.
      return new Set(views.filter(([, at]) => at >= start).map(([userId]) => userId)).size
    }
    // The first ten characters of a stamp are its day. Days on which nothing happened are missing
    // from the list, not zero.
    const perDay = (times: ServerTime[]) => {
      const days = new Map<string, number>()
      for (const day of times.map((at) => at.slice(0, 10))) days.set(day, (days.get(day) ?? 0) + 1)
      return [...days].map(([day, n]) => ({ day, n }))
    }
    // Also the base of err, the readers of 30 days as a percentage of the members: 30 readers with
    // 200 members give 15. Without members or posts the quotients below are 0 and not NaN.
    const reach_30d = readersSince(30)
    return {
      subscribers: members.length,
      online: members.filter(({ user_id }) => app.sockets.isOnline(user_id)).length,
      avg_views: posts.length ? Math.round(views.length / posts.length) : 0,
      err: members.length ? Math.round((reach_30d / members.length) * 100) : 0,
      reach_7d: readersSince(7),
      reach_30d,
      posts: posts.length,
      total_views: views.length,
      views_by_day: perDay(views.map(([, at]) => at)),
      growth: perDay(members.map(({ joined_at = chat.created_at }) => joined_at)),
      ads: adStats(app, chat.id),
      recent: posts
        .slice(-10)
        .reverse()
        .map((post) => ({
          id: post.id,
          preview: post.content.slice(0, 80),
          created_at: post.created_at,
          views: viewsOf(post),
        })),
      share_url: chat.channel.username ? `/c/${chat.channel.username}` : `/join/${chat.invite_code}`,
    }
  })
}
