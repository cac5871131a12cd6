import type { Chat, ChatCreatedReply, ChatReply } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { type ApiError, api, newIdempotencyKey } from "./api.ts"
import {
  fetchChatKey,
  forgetChatKey,
  newChatKey,
  saveChatKey,
  sealKeyToMembers,
  sealRingToMembers,
} from "./chat-keys.ts"
import type { ChatSync } from "./chat-sync.ts"
import { myIdentityPub, requireIdentity } from "./key-store.ts"
import { idb } from "./local-db.ts"
import { clearMedia } from "./media-vault.ts"
import type { AppContextValue, ChatActions } from "./use-app.ts"

/** What stays on this device of a chat that is gone. Nobody waits for it, and nothing depends on it. */
export function forgetChat(chatId: number, { keys = true, media = true } = {}): void {
  const jobs = [idb.del("messages", chatId)]
  if (keys) jobs.push(forgetChatKey(chatId))
  if (media) jobs.push(clearMedia(chatId).then(() => {}))
  for (const job of jobs) job.catch(() => {})
}

/** The list changes only after the server has agreed; its refusal reaches the caller. */
export function createChatActions(get: () => AppContextValue, sync: ChatSync): ChatActions {
  const post = <T = ChatReply>(path: string, body?: unknown) => api<T>(`/api/chats/${path}`, { method: "POST", body })

  const show = async ({ chat }: ChatReply) => {
    const known = get().chats.find(({ id }) => id === chat.id)
    // A message was quicker than this answer, which would take it out of the list again and call the chat read.
    const overtaken = (known?.last_message?.id ?? 0) > (chat.last_message?.id ?? 0)
    if (overtaken) await sync.load().catch(() => sync.put(chat))
    else sync.put(chat)
    return chat
  }
  const change = async (chat: Chat, action: string, body?: unknown) => show(await post(`${chat.id}/${action}`, body))

  /** A fresh chat key, sealed for me and everyone who takes part. */
  const freshKey = async (others: User[]) => {
    await requireIdentity()
    const key = newChatKey()
    const me = { id: get().user.id, identity_pub: myIdentityPub() }
    return { key, keys: await sealKeyToMembers(key, [me, ...others]) }
  }

  /** The group that was asked for last, when no answer came: it may be there, and a repeat must not make another. */
  let unanswered: ({ asked: string; idemKey: string } & Awaited<ReturnType<typeof freshKey>>) | undefined

  return {
    async createDirect(user) {
      const known = get().chats.find(({ type, peer }) => (type === "direct" || type === "bot") && peer?.id === user.id)
      if (known) return known
      if (user.is_bot) return show(await post("direct", { user_id: user.id }))
      if (!user.identity_pub) throw new Error("У пользователя ещё нет ключей шифрования")
      const { key, keys } = await freshKey([user])
      const reply = await post<ChatCreatedReply>("direct", { user_id: user.id, keys })
      // A chat that was there before keeps its keys, and ours opens nothing in it.
      if (reply.created) await saveChatKey(reply.chat.id, key)
      return show(reply)
    },

    async openSaved() {
      const known = get().chats.find(({ saved }) => saved)
      if (known) return known
      const { key, keys } = await freshKey([])
      const reply = await post<ChatCreatedReply>("saved", { keys })
      if (reply.created) await saveChatKey(reply.chat.id, key)
      return show(reply)
    },

    async createGroup(name, members) {
      const group = { name, member_ids: members.map(({ id }) => id) }
      const asked = JSON.stringify(group)
      if (unanswered?.asked !== asked) {
        unanswered = { asked, idemKey: newIdempotencyKey(), ...(await freshKey(members)) }
      }
      const { idemKey, key, keys } = unanswered
      try {
        const body = { ...group, keys }
        const reply = await api<ChatReply>("/api/chats/group", { method: "POST", body, idemKey })
        unanswered = undefined
        await saveChatKey(reply.chat.id, key)
        return show(reply)
      } catch (error) {
        const { status = 0 } = error as ApiError
        if (status > 0 && status < 500) unanswered = undefined
        throw error
      }
    },

    async addMembers(chat, users) {
      const ring = await fetchChatKey(chat)
      return change(chat, "members", { keys: ring ? await sealRingToMembers(ring, users) : [] })
    },

    async leaveGroup({ id }) {
      await post(`${id}/leave`)
      sync.drop(id)
      forgetChat(id)
    },

    async destroyGroup({ id }) {
      await post(`${id}/destroy`)
      sync.drop(id)
      forgetChat(id)
    },

    async deleteChat({ id }) {
      await api(`/api/chats/${id}`, { method: "DELETE" })
      sync.drop(id)
      // A direct chat may come back, and its old messages open only with this key.
      forgetChat(id, { keys: false })
    },

    openServiceChat: async (kind) => show(await post(`service/${kind}`)),
    muteChat: (chat, until) => change(chat, "mute", { until }),
    pinChat: (chat, on) => change(chat, "pin", { on }),
    archiveChat: (chat, on) => change(chat, "archive", { on }),
    readAll: (chat) => change(chat, "read-all"),

    async blockUser(userId, on = true) {
      await api(`/api/users/${userId}/block`, { method: on ? "POST" : "DELETE" })
      sync.setBlocked(userId, on)
    },
  }
}
