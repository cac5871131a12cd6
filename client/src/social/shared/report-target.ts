/*
 * Builds what the report sheet needs to know about a chat or a single message: which product and
 * kind it concerns, its id and title, and the messages attached as evidence. The chat's type
 * decides the shape, and channels get no evidence. Both builders pass their choice of messages
 * through `reportEvidence`, which turns them into short readable pieces.
 */
import type { Chat } from "@contract/chat.ts"
import type { ReportEvidence, ReportRequest } from "@contract/reports.ts"
import { captionOf } from "@/conversation/shared/copy-text.ts"
import { type ChatMessage, hasServerId, type ServerChatMessage } from "@/conversation/shared/message.ts"
import { previewText } from "@/conversation/shared/preview-text.ts"
import { peerName } from "@/core/ui/person.ts"

/** What a complaint is about. */
export interface ReportTarget extends Pick<ReportRequest, "product" | "kind"> {
  id: number
  title: string
  /** The server can't read what was said: a moderator sees what is attached. */
  evidence?: ReportEvidence[]
  /** Whom the sheet may also block. */
  block?: number | null
  /** Tells about a story, which the server can't read either. */
  attachNote?: string
}

const TEXT_MAX = 2000
const PREVIEW_MAX = 200

/**
 * Messages without a server id are left out, as a report refers to messages by that id; system
 * messages are left out too.
 */
const isWritten = (message: ChatMessage): message is ServerChatMessage =>
  hasServerId(message) && message.type !== "system"

function reportEvidence(messages: readonly ChatMessage[]): ReportEvidence[] {
  return messages.filter(isWritten).map((message) => {
    const text = captionOf(message).slice(0, TEXT_MAX)
    // A text message keeps its text even when it is empty. For the other types an empty caption or
    // preview is omitted, so an entry may hold nothing but its id.
    if (message.payload.t === "text") return { id: message.id, text }
    const media = previewText(message).slice(0, PREVIEW_MAX)
    return { id: message.id, ...(text && { text }), ...(media && { media }) }
  })
}

interface Named {
  display_name?: string
  username?: string | null
}
const botName = (bot: Named | null | undefined) => `бот @${bot?.username ?? ""}`

/** The whole chat. */
export function reportTargetForChat(chat: Chat, messages: readonly ChatMessage[], myId: number): ReportTarget {
  const { id, type, name, peer, blocked } = chat
  const written = messages.filter(isWritten)
  // The test runs before the cut, so `count` is a number of matching messages: `last(5, …)`
  // reaches back past non-matching ones to find five. With fewer matches it gives what there is,
  // oldest first if the messages came in that order.
  const last = (count: number, test: (message: ChatMessage) => boolean = () => true) =>
    reportEvidence(written.filter(test).slice(-count))
  switch (type) {
    case "channel":
      return { product: "channel", kind: "channel", id, title: `канал «${name}»` }
    case "group": {
      // The person's own messages and those without a sender are not evidence against a group.
      const evidence = last(5, ({ sender_id }) => Boolean(sender_id) && sender_id !== myId)
      return { product: "chat", kind: "group", id, title: `группа «${name}»`, evidence }
    }
    case "bot":
      // No test here: the last six messages include the person's own, since a bot's answers make
      // little sense without what was asked.
      return { product: "bot", kind: "bot", id: peer?.id ?? 0, title: botName(peer), evidence: last(6) }
    default: {
      const evidence = last(5, ({ sender_id }) => sender_id === peer?.id)
      // Null when the peer is blocked already, so that blocking isn't offered again.
      const block = blocked ? null : peer?.id
      return { product: "user", kind: "user", id: peer?.id ?? 0, title: peerName(peer), evidence, block }
    }
  }
}

/** One message, with what was said right before it. */
export function reportTargetForMessage(
  { type, name, members, peer, blocked }: Chat,
  message: ServerChatMessage,
  messages: readonly ChatMessage[],
): ReportTarget {
  const { id, sender_id } = message
  if (type === "channel") return { product: "channel", kind: "post", id, title: `пост в канале «${name}»` }
  // The position is found before system messages are dropped, so these use up places in the
  // window. At index 10 the slice covers 6 to 10, at index 2 it covers 0 to 2; `reportEvidence`
  // may then leave fewer. A message that isn't in the list gives no evidence.
  const known = messages.filter(hasServerId)
  const at = known.findIndex((message) => message.id === id)
  const evidence = at < 0 ? [] : reportEvidence(known.slice(Math.max(0, at - 4), at + 1))
  // The sender carried by the message comes first, then the member with that id, then the chat's
  // peer. The reported id stays `sender_id` whichever of them gave the name.
  const sender = message.sender ?? members?.find((member) => member.id === sender_id) ?? peer
  if (type === "bot" || sender?.is_bot) {
    return { product: "bot", kind: "bot", id: sender_id, title: botName(sender), evidence }
  }
  // Blocking is offered in a direct chat alone, and not when it is blocked already.
  const block = type === "direct" && !blocked ? sender_id : null
  return { product: "user", kind: "user", id: sender_id, title: peerName(sender), evidence, block }
}
