import type { Sealed } from "./common.ts"
import type { User } from "./user.ts"

export type StoryKind = "image" | "video" | "text"

/** A story as one reader gets it. Times of stories are milliseconds. */
export interface Story {
  id: number
  kind: StoryKind
  content: Sealed
  /** The story's key, sealed for the reader. */
  sealed_key?: Sealed
  has_file: boolean
  viewed: boolean
  /** For its author. */
  views?: number
  created_at: number
}

/** GET "/api/stories" */
export interface StoryFeed {
  mine: Story[]
  authors: { user: User; stories: Story[]; unseen: boolean }[]
  /** Whose stories the reader doesn't want to see. */
  hidden: User[]
}

/** POST "/api/stories" */
export interface PublishedReply {
  id: number
  /** How many contacts will see it. */
  audience: number
}

/** GET "/api/stories/<id>/views" */
export interface StoryViewsReply {
  views: { user: User; viewed_at: number; reaction?: string }[]
  audience: number
}

export interface StoryEvents {
  "story:new": { user_id: number }
  "story:gone": { user_id: number; id: number }
  "story:view": { id: number }
}
