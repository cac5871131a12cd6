import { readJson, writeKey } from "@/core/base/storage.ts"
import { noTrace } from "@/core/vault/lock-config.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"

/** How often others reacted with each emoji, by message id. */
type ReactionMarks = Record<string, Record<string, number>>

const MOST_MARKS = 300
const storageKey = (chatId: number) => `vm_rx_${chatId}`

/** Of the own messages. */
function countReactions(messages: readonly ChatMessage[], myId: number): ReactionMarks {
  const marks: ReactionMarks = {}
  for (const message of messages) {
    if (message.sender_id !== myId || !hasServerId(message)) continue
    const counts = message.reactions
      .map(({ emoji, count, me }) => [emoji, count - (me ? 1 : 0)] as const)
      .filter(([, count]) => count > 0)
    if (counts.length) marks[message.id] = Object.fromEntries(counts)
  }
  return marks
}

/** Finds reactions that came since the last look, over restarts too. */
export function followReactions(chatId: number) {
  const held = noTrace() ? null : readJson<ReactionMarks>(storageKey(chatId))
  let marks = held && typeof held === "object" ? held : null
  /** What was loaded since then above this message brings old reactions, not new ones. */
  let first = 0

  /** The emoji to celebrate, if there is one. */
  return (messages: readonly ChatMessage[], myId: number): string | null => {
    const now = countReactions(messages, myId)
    let hit: string | null = null
    for (const [id, counts] of Object.entries(marks ? now : {})) {
      if (Number(id) < first && !marks?.[id]) continue
      for (const [emoji, count] of Object.entries(counts)) if (count > (marks?.[id]?.[emoji] ?? 0)) hit = emoji
    }
    marks = { ...marks, ...now }
    for (const { id } of messages) if (!now[id]) delete marks[id]
    first = messages.find(hasServerId)?.id ?? first
    if (!noTrace()) {
      // Ids are numbers: an object keeps them in rising order.
      const newest = Object.fromEntries(Object.entries(marks).slice(-MOST_MARKS))
      writeKey(storageKey(chatId), JSON.stringify(newest))
    }
    return hit
  }
}
