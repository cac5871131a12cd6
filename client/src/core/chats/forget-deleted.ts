import type { Chat } from "@contract/chat.ts"
import type { Message, MessagesReply } from "@contract/message.ts"
import { runSerial } from "../base/async.ts"
import { type ApiError, api } from "../net/api.ts"
import { getAccountId, getCachedUser } from "../net/session.ts"
import { requireIdentity } from "../vault/key-store.ts"
import { idb } from "../vault/local-db.ts"
import { clearMedia } from "../vault/media-vault.ts"
import { forgetChat, forgetWords } from "./kept-chats.ts"

/** Deletes the messages up to that id, of a chat that was deleted and has come back. */
async function forgetHistory(chatId: number, upTo: number): Promise<void> {
  const isGone = (id: number | string) => Number(id) <= upTo
  const rows = (await idb.get<Message[]>("messages", chatId)) ?? []
  if (!rows.some(({ id }) => isGone(id))) return
  await clearMedia(chatId, upTo)
  await forgetWords(chatId, isGone)
}

/** What has become of a chat that the list lacks. */
const fateOf = (chatId: number): Promise<"deleted" | "left" | "unknown"> =>
  api<MessagesReply>(`/api/chats/${chatId}/messages?limit=1`).then(
    ({ messages }) => (messages.length === 0 ? "deleted" : "unknown"),
    ({ status }: ApiError) => (status === 404 ? "left" : "unknown"),
  )

async function forget(getChats: () => readonly Chat[]): Promise<void> {
  const userId = getAccountId()
  // Behind the lock screen nobody can tell which files are whose.
  await requireIdentity()
  const listed = (chatId: number) => getChats().find(({ id }) => id === chatId)
  const kept = (await idb.keys("messages")) as number[]
  const whole = new Set(getChats().flatMap(({ id, cleared_to }) => (cleared_to ? [] : id)))
  for (const chatId of kept) {
    if (whole.has(chatId)) continue
    const fate = listed(chatId) ? "unknown" : await fateOf(chatId)
    // Another tab may have signed in as somebody else, whose chats these are then.
    if (getCachedUser()?.id !== userId) return
    // Looked for again: it may have come back while the answer was on its way.
    const chat = listed(chatId)
    if (chat) await forgetHistory(chatId, chat.cleared_to ?? 0)
    else if (fate === "left") forgetChat(chatId, { media: false })
    else if (fate === "deleted") {
      // The words go last: as long as they are there, the next run makes up for one that was cut short.
      await clearMedia(chatId)
      forgetChat(chatId, { keys: false, media: false })
    }
  }
}

const inOrder = runSerial()

/**
 * Deletes what was deleted on other devices while this one was away. Its copy may be the only one, and a list may be
 * older than a chat or lack some: so the server is asked for each chat that is missing there.
 */
export const forgetDeleted = (getChats: () => readonly Chat[]): Promise<void> =>
  inOrder(() => forget(getChats)).catch(() => {})
