/** A part of a group's conversation. What belongs to none is the general part. */
export interface GroupTopic {
  id: number
  title: string
  /** Index of its colour. */
  color: number
  unread: number
  /** Only administrators write in it. */
  closed: boolean
}

/** GET "/api/groups/<id>/topics" */
export interface TopicsReply {
  topics: GroupTopic[]
  /** Unread messages in the general part. */
  general_unread: number
}

export interface TopicEvents {
  "topics:changed": { chat_id: number }
}
