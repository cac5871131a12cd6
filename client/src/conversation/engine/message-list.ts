import type { Message } from "@contract/message.ts"
import { sameData } from "@/core/base/same-data.ts"
import { mapChanged } from "@/core/chats/chat-list.ts"
import type { ChatKey } from "@/core/vault/chat-keys.ts"
import { mapMessage } from "../shared/decode.ts"
import {
  type ChatMessage,
  hasServerId,
  type MediaPayload,
  messageKey,
  type ServerChatMessage,
} from "../shared/message.ts"
import { isViewOnce } from "../shared/preview-text.ts"

// A list holds the server's messages by id, then what is still on its way. Its functions return the same list, and the
// same message objects, where nothing changed: whatever shows them isn't drawn again.

export const sendIdOf = (message: ChatMessage) => message.client_id ?? message.meta.client_id

export const firstServerId = (list: ChatMessage[]): number | undefined => list.find(hasServerId)?.id
export const lastServerId = (list: ChatMessage[]): number | undefined => list.findLast(hasServerId)?.id

/** Presence ages within seconds and no row shows it. */
const AGING = new Set(["online", "last_seen_at"])

const isCopyOf = (message: ChatMessage, row: Message) =>
  Object.entries(row).every(([field, value]) => sameData(value, message[field as keyof ChatMessage], AGING))

/** What only this device knows of a message goes over to its newer copy. */
function inherit(message: ServerChatMessage, old: ChatMessage | undefined): ServerChatMessage {
  if (!old) return message
  const { client_id, localBlob } = old
  return {
    ...message,
    ...(client_id && { client_id }),
    // What may be seen one time is not kept by its sender either.
    ...(localBlob && !isViewOnce(message) && { localBlob }),
    // Of a file that isn't sealed the server knows no size: its picture would change its shape.
    ...(message.meta.external && { payload: { ...old.payload, ...message.payload } as MediaPayload }),
  }
}

/** Opens a page. Messages that are loaded already, and unchanged, are not opened again. */
export function mapRows(rows: Message[], loaded: ChatMessage[], key: ChatKey | null): ServerChatMessage[] {
  const known = new Map<unknown, ChatMessage>()
  for (const message of loaded) known.set(hasServerId(message) ? message.id : messageKey(message), message)
  return rows.map((row) => {
    const held = known.get(row.id)
    // A service that was restored from an older copy gives out ids again.
    const old = held?.created_at === row.created_at ? held : undefined
    if (old && !isClosed(old) && isCopyOf(old, row)) return old as ServerChatMessage
    const message = mapMessage(row, key) as ServerChatMessage
    return inherit(message, old ?? known.get(messageKey(message)))
  })
}

/** Something of it waits for a key that this device doesn't have yet. */
const isClosed = ({ type, payload, replyTo }: ChatMessage) =>
  (type === "e2e" && payload.t === "error") || replyTo?.payload?.t === "error"

export const openClosed = (list: ChatMessage[], key: ChatKey): ChatMessage[] =>
  mapChanged(list, (message) => {
    if (!isClosed(message)) return message
    const opened = mapMessage(message as Message, key)
    return isClosed(opened) && opened.payload.t === message.payload.t ? message : opened
  })

interface PageJoin {
  /** The page holds the whole history. */
  complete: boolean
  /** Messages may be missing between what is loaded and the page. */
  gap: boolean
}

/** Joins the newest page with what is loaded. */
export function mergeHistory(loaded: ChatMessage[], fresh: ServerChatMessage[], { complete, gap }: PageJoin) {
  const from = fresh[0]?.id ?? Number.POSITIVE_INFINITY
  const older = complete || gap ? [] : loaded.filter((message) => hasServerId(message) && message.id < from)
  const accepted = new Set(fresh.map(messageKey))
  const onTheirWay = loaded.filter((message) => !hasServerId(message) && !accepted.has(messageKey(message)))
  const next = [...older, ...fresh, ...onTheirWay]
  return next.length === loaded.length && next.every((message, index) => message === loaded[index]) ? loaded : next
}

/** Adds older messages. Among them may be what the list still shows as on its way. */
export function addOlder(list: ChatMessage[], page: ServerChatMessage[]): ChatMessage[] {
  const loaded = list.filter(hasServerId)
  const shown = new Set(loaded.map(({ id }) => id))
  const arrived = new Set(page.map(messageKey))
  return [
    ...[...page.filter(({ id }) => !shown.has(id)), ...loaded].sort((a, b) => a.id - b.id),
    ...list.filter((message) => !hasServerId(message) && !arrived.has(messageKey(message))),
  ]
}

/** Shows what is on its way, in the order in which it was written, unless it is shown or has arrived. */
export function addCopy(list: ChatMessage[], copy: ChatMessage): ChatMessage[] {
  const key = messageKey(copy)
  if (list.some((message) => messageKey(message) === key)) return list
  const at = list.findLastIndex((message) => hasServerId(message) || message.created_at <= copy.created_at) + 1
  return [...list.slice(0, at), copy, ...list.slice(at)]
}

/**
 * Puts a message of the server in its place. The copy that this device showed meanwhile goes. `hasMore`: the history goes
 * on above the list.
 */
export function addMessage(list: ChatMessage[], message: ServerChatMessage, hasMore = false): ChatMessage[] {
  const sendId = sendIdOf(message)
  const copy =
    sendId === undefined
      ? undefined
      : list.findLast(
          (shown) => !hasServerId(shown) && shown.client_id === sendId && shown.sender_id === message.sender_id,
        )
  const rest = copy ? list.filter((shown) => shown !== copy) : list
  let at = rest.length
  while (at > 0) {
    const before = rest[at - 1]!
    if (hasServerId(before) && before.id <= message.id) break
    at--
  }
  // What lies between would never be loaded.
  if (at === 0 && hasMore && rest[0] && hasServerId(rest[0])) return rest
  const known = rest[at - 1]
  if (known?.id !== message.id) return [...rest.slice(0, at), inherit(message, copy), ...rest.slice(at)]
  return copy ? changeMessage(rest, message.id, (older) => inherit(older as ServerChatMessage, copy)) : list
}

export function changeMessage(
  list: ChatMessage[],
  id: number | string,
  change: (message: ChatMessage) => ChatMessage,
): ChatMessage[] {
  const at = list.findLastIndex((message) => message.id === id)
  const old = list[at]
  const next = old && change(old)
  if (!next || next === old) return list
  const changed = [...list]
  changed[at] = next
  return changed
}

/**
 * The server's newer copy of a loaded message; an answer may come after the event of a later edit. Reactions have events
 * of their own, which may have come first.
 */
export const replaceMessage = (list: ChatMessage[], message: ServerChatMessage) =>
  changeMessage(list, message.id, (old) =>
    (message.edited_at ?? "") < (old.edited_at ?? "") ? old : { ...inherit(message, old), reactions: old.reactions },
  )
