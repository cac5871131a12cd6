import { getCachedUser } from "@/core/net/session.ts"
import { idb } from "@/core/vault/local-db.ts"
import { noTrace } from "@/core/vault/lock-config.ts"
import { keptMessages } from "../shared/kept-messages.ts"
import { hasServerId, rowOf } from "../shared/message.ts"
import type { OpenChat } from "./open-chat.ts"

const SIZE = 100
const PAUSE_MS = 500

/** The newest messages of a chat, on this device. */
export function createHistoryCache(chat: OpenChat) {
  let timer: ReturnType<typeof setTimeout> | undefined

  const write = () => {
    clearTimeout(timer)
    if (timer === undefined) return
    timer = undefined
    // Signed out or out of the chat meanwhile: it would come back to the disk.
    const { user, chats } = chat.app()
    const isMine = getCachedUser()?.id === user.id && chats.some(({ id }) => id === chat.id)
    if (noTrace() || !isMine) return
    const newest = chat.store.getState().messages.filter(hasServerId).slice(-SIZE)
    idb.set("messages", chat.id, newest.map(rowOf)).catch(() => {})
  }

  return {
    read: () => keptMessages(chat.id),
    /** An emptied chat is kept too, or its last messages would return. */
    save() {
      timer ??= setTimeout(write, PAUSE_MS)
    },
    write,
  }
}

export type HistoryCache = ReturnType<typeof createHistoryCache>
