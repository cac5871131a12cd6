import type { Message } from "@contract/message.ts"
import { forgetChatKey } from "../vault/chat-keys.ts"
import { idb, transact } from "../vault/local-db.ts"
import { clearMedia, dropMedia } from "../vault/media-vault.ts"
import { mapChanged } from "./chat-list.ts"
import { loadConversation } from "./conversation-loader.ts"
import { stopLiveLocationsIn } from "./live-location.ts"
import { removeMessages } from "./remove-messages.ts"

/** What stays on this device of a chat that is gone. Nobody waits for it, and nothing depends on it. */
export function forgetChat(chatId: number, { keys = true, media = true } = {}): void {
  stopLiveLocationsIn(chatId)
  const jobs = [idb.del("messages", chatId)]
  if (keys) jobs.push(forgetChatKey(chatId))
  if (media) jobs.push(clearMedia(chatId).then(() => {}))
  for (const job of jobs) job.catch(() => {})
}

const changeKept = (chatId: number, change: (rows: Message[]) => Message[]): Promise<void> =>
  transact(["messages"], async (messages) => {
    const rows: Message[] = (await messages.get(chatId)) ?? []
    const next = change(rows)
    if (next !== rows) await messages.put(next, chatId)
  })

export const forgetWords = (chatId: number, isGone: (id: number | string) => boolean): Promise<void> =>
  changeKept(chatId, (rows) => removeMessages(rows, isGone))

/** A message was edited: this device doesn't keep its old words, which the search would find until the chat is opened. */
export function replaceWords(row: Message): void {
  const replace = (kept: Message) => (kept.id === row.id ? row : kept)
  changeKept(row.chat_id, (rows) => mapChanged(rows, replace)).catch(() => {})
}

/** A message was deleted: its words and its file go from this device too, whether or not its chat is open. */
export function forgetMessage(chatId: number, messageId: number): void {
  const words = forgetWords(chatId, (id) => id === messageId)
  const forgetEdit = loadConversation().then((conversation) => conversation.forgetEdit(chatId, messageId))
  for (const job of [words, dropMedia(messageId), forgetEdit]) job.catch(() => {})
}
