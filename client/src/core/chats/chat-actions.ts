import type { Chat, ChatCreatedReply, ChatReply } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { api } from "../net/api.ts"
import { oneEffect } from "../net/one-effect.ts"
import { fetchChatKey, newChatKey, saveChatKey, sealKeyToMembers, sealRingToMembers } from "../vault/chat-keys.ts"
import { myIdentityPub, requireIdentity } from "../vault/key-store.ts"
import { acceptPeerKey, checkPeerKey } from "../vault/peer-keys.ts"
import type { AppContextValue, ChatActions } from "./app-store.ts"
import type { ChatSync } from "./chat-sync.ts"
import { forgetChat } from "./kept-chats.ts"

/** The list changes only after the server has agreed; its refusal reaches the caller. */
export function createChatActions(get: () => AppContextValue, sync: ChatSync): ChatActions {
  const post = <T = ChatReply>(path: string, body?: unknown) => api<T>(`/api/chats/${path}`, { method: "POST", body })

  const showAnswer: ChatActions["showAnswer"] = async (request) => {
    const show = sync.change()
    const reply = await request
    if (reply.chat) await show(reply.chat.id, reply.chat)
    return reply
  }
  const shown = async (request: Promise<ChatReply>) => (await showAnswer(request)).chat
  const change = (chat: Chat, action: string, body?: unknown) => shown(post(`${chat.id}/${action}`, body))

  const end = async (chatId: number, request: Promise<unknown>) => {
    const show = sync.change()
    await request
    await show(chatId, null)
  }

  /** A fresh chat key, sealed for me and everyone who takes part. */
  const freshKey = async (others: User[]) => {
    await requireIdentity()
    const key = newChatKey()
    const me = { id: get().user.id, identity_pub: myIdentityPub() }
    return { key, keys: await sealKeyToMembers(key, [me, ...others]) }
  }

  /** The first one to open a chat gives its key. */
  const open = async (path: string, others: User[]) => {
    const { key, keys } = await freshKey(others)
    const reply = await post<ChatCreatedReply>(path, { user_id: others[0]?.id, keys })
    // A chat that was there before keeps its keys, and ours opens nothing in it.
    if (!reply.created) return reply
    await saveChatKey(reply.chat.id, key)
    const [{ id, identity_pub: pub } = {}] = others
    if (id && pub) {
      // Whoever holds this public key can read the chat: from now on it warns when the server names another one.
      const remember = reply.chat.peer?.identity_pub === pub ? checkPeerKey : acceptPeerKey
      remember(get().user.id, id, pub)
    }
    return reply
  }

  const once = oneEffect()

  return {
    showAnswer,

    async createDirect(user) {
      const known = get().chats.find(({ type, peer }) => (type === "direct" || type === "bot") && peer?.id === user.id)
      if (known) return known
      if (user.is_bot) return shown(post("direct", { user_id: user.id }))
      if (!user.identity_pub) throw new Error("У пользователя ещё нет ключей шифрования")
      return shown(open("direct", [user]))
    },

    async openSaved() {
      const known = get().chats.find(({ saved }) => saved)
      return known ?? shown(open("saved", []))
    },

    createGroup(name, members) {
      const group = { name, member_ids: members.map(({ id }) => id) }
      const make = async (idemKey: string, { key, keys }: Awaited<ReturnType<typeof freshKey>>) => {
        const body = { ...group, keys }
        const reply = await api<ChatReply>("/api/chats/group", { method: "POST", body, idemKey })
        await saveChatKey(reply.chat.id, key)
        return reply
      }
      return once(
        group,
        (...known) => shown(make(...known)),
        () => freshKey(members),
      )
    },

    async addMembers(chat, users) {
      const ring = await fetchChatKey(chat)
      return change(chat, "members", { keys: ring ? await sealRingToMembers(ring, users) : [] })
    },

    async leaveGroup({ id }) {
      await end(id, post(`${id}/leave`))
      forgetChat(id)
    },

    async destroyGroup({ id }) {
      await end(id, post(`${id}/destroy`))
      forgetChat(id)
    },

    async deleteChat({ id }) {
      await end(id, api(`/api/chats/${id}`, { method: "DELETE" }))
      // A direct chat may come back, and its old messages open only with this key.
      forgetChat(id, { keys: false })
    },

    openServiceChat: (kind) => shown(post(`service/${kind}`)),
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
