import type { Chat, ChatsReply } from "@contract/chat.ts"
import { clearChatNotifications } from "../native/native.ts"
import { api } from "../net/api.ts"
import { createTouchLog, mapChanged, mergeChat, mergeChatList, putChat, sortChats } from "./chat-list.ts"
import { forgetDeleted } from "./forget-deleted.ts"

type SetChats = (change: (chats: Chat[]) => Chat[]) => void

/** Keeps the chat list in line with the server while answers, events and the user's own actions overtake each other. */
export function createChatSync(getChats: () => Chat[], setChats: SetChats) {
  const touches = createTouchLog()
  const lastUnread = new Map<number, number>()
  let asked = 0
  let answered = 0

  const sync = {
    async load(): Promise<void> {
      const run = ++asked
      const changedSince = touches.mark()
      const { chats } = await api<ChatsReply>("/api/chats")
      // The answer to an older question knows less than the one already shown.
      if (run < answered) return
      answered = run
      setChats((old) => mergeChatList(old, chats, changedSince))
      const read: number[] = []
      for (const { id, unread = 0 } of chats) {
        if (changedSince(id)) continue
        lastUnread.set(id, unread)
        if (!unread) read.push(id)
      }
      void clearChatNotifications(read)
      void forgetDeleted(getChats)
    },

    /** Adds the chats that this device kept from the last time, but for those that the server has told of since. */
    async addKept(reading: Promise<Chat[]>): Promise<void> {
      const changedSince = touches.mark()
      const kept = await reading
      if (answered) return
      setChats((chats) => {
        const known = new Set(chats.map(({ id }) => id))
        const rest = kept.filter(({ id }) => !known.has(id) && !changedSince(id))
        return rest.length ? sortChats([...chats, ...rest]) : chats
      })
    },

    /** Shows the newest copy of a chat, in the place where it belongs now. */
    put(chat: Chat): void {
      touches.touch(chat.id)
      setChats((chats) => putChat(chats, chat))
      const unread = getChats().find(({ id }) => id === chat.id)?.unread ?? 0
      if (!unread && lastUnread.get(chat.id)) void clearChatNotifications(chat.id)
      lastUnread.set(chat.id, unread)
    },

    drop(chatId: number): void {
      touches.touch(chatId)
      lastUnread.delete(chatId)
      setChats((chats) => chats.filter(({ id }) => id !== chatId))
    },

    /** Called before a chat is changed; the returned function shows what has become of it. Null: it is gone. */
    change(): (chatId: number, chat: Chat | null) => Promise<void> {
      const changedSince = touches.mark()
      return async (chatId, chat) => {
        const show = () => (chat ? sync.put(chat) : sync.drop(chatId))
        const now = getChats().find(({ id }) => id === chatId)
        const isShown = chat ? now && mergeChat(now, chat) === now : !now
        // A message or another device was quicker than the answer, which would undo what they did.
        if (changedSince(chatId) && !isShown) await sync.load().catch(show)
        else show()
      }
    },

    setBlocked(userId: number, blocked: boolean): void {
      setChats((chats) =>
        mapChanged(chats, (chat) => {
          if (chat.peer?.id !== userId) return chat
          touches.touch(chat.id)
          return { ...chat, blocked }
        }),
      )
    },
  }
  return sync
}

export type ChatSync = ReturnType<typeof createChatSync>
