import type { Chat, FoundChat } from "./chat.ts"
import type { ServerTime } from "./common.ts"
import type { User } from "./user.ts"

/** [key, label] */
export type ChannelCategory = [string, string]

/** GET "/api/channels/discover" */
export interface DiscoverReply {
  categories: ChannelCategory[]
  chats: (FoundChat & { member: boolean })[]
}

/** GET "/api/channels/<id>/subscribers" */
export interface SubscribersReply {
  subscribers: (User & { role: NonNullable<Chat["my_role"]> })[]
}

/** POST "/api/channels/<id>/subscribe" */
export interface SubscribeReply {
  until: ServerTime
}

interface DayCount {
  /** "YYYY-MM-DD" */
  day: string
  n: number
}

/** GET "/api/channels/<id>/stats". Sums are in whole units of the currency. */
export interface ChannelStats {
  subscribers: number
  online: number
  avg_views: number
  /** Percent. */
  err: number
  reach_7d: number
  reach_30d: number
  posts: number
  total_views: number
  views_by_day: DayCount[]
  growth: DayCount[]
  ads?: { views: number; earned: number; earned_30d: number; owner_share_pct: number }
  recent?: { id: number; preview: string; created_at: ServerTime; views: number }[]
  share_url: string
}

export interface PostComment {
  id: number
  /** Missing: the account is gone. */
  user?: User
  text: string
  /** Id of the comment that it answers. */
  reply_to?: number
  created_at: ServerTime
}

/** GET "/api/channels/<id>/posts/<post>/comments", oldest first */
export interface CommentsReply {
  comments: PostComment[]
  /** Older ones exist. */
  more: boolean
}

export interface CommentReply {
  comment: PostComment
}

export interface CommentEvents {
  /** `count`: comments of the post from now on. */
  "comment:new": { chat_id: number; post_id: number; count: number; comment: PostComment }
  "comment:deleted": { chat_id: number; post_id: number; count: number; id: number }
}
