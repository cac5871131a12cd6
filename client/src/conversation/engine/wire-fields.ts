import type { NextAccess } from "../shared/next-access.ts"
import type { SendOptions } from "./conversation.ts"

/** In a form every value is a text; empty ones are left out. */
export function formFields(fields: Record<string, unknown>): Record<string, string> {
  const texts: Record<string, string> = {}
  for (const [name, value] of Object.entries(fields)) {
    if (value === undefined || value === null || value === "" || value === false) continue
    // The one flag that goes out as a word.
    const yes = name === "access_subs" ? "true" : "1"
    texts[name] = value === true ? yes : typeof value === "object" ? JSON.stringify(value) : String(value)
  }
  return texts
}

export const wireFields = ({ replyToId, topicId, forwardFrom, mentions, mentionAll, silent }: SendOptions) => ({
  reply_to_id: replyToId,
  topic_id: topicId,
  forward_from: forwardFrom || undefined,
  mentions: mentions?.length ? mentions : undefined,
  mention_all: mentionAll || undefined,
  silent: silent || undefined,
})

export const paidPostFields = (access?: NextAccess | null) =>
  access?.price ? { access_price: access.price } : access?.subs ? { access_subs: true } : {}
