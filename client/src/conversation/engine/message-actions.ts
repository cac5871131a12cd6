import type { MessageReply } from "@contract/message.ts"
import { runSerial } from "@/core/base/async.ts"
import { messageOf } from "@/core/chats/message-of.ts"
import { api } from "@/core/net/api.ts"
import { encryptPayload } from "@/core/vault/chat-keys.ts"
import { mapMessage } from "../shared/decode.ts"
import type { ChatMessage, ServerChatMessage } from "../shared/message.ts"
import type { ChatKeyHolder } from "./chat-key.ts"
import { changeMessage, replaceMessage } from "./message-list.ts"
import type { OpenChat } from "./open-chat.ts"

/** By message. Side by side, the older of two quick edits could arrive last and stay. */
const editLines = new Map<number | string, ReturnType<typeof runSerial>>()

/** What can be done with a message that the server has. A refusal reaches the caller and changes nothing. */
export function createMessageActions(chat: OpenChat, keys: ChatKeyHolder) {
  /** Shows the answer, unless an event has brought a newer state since the question. */
  const change = async <K extends "reactions" | "poll">(
    message: ChatMessage,
    field: K,
    action: string,
    body?: object,
  ) => {
    const state = () => chat.store.getState().messages.find(({ id }) => id === message.id)?.[field]
    const before = state()
    const path = `/api/messages/${message.id}/${action}`
    const answer = await api<Pick<ChatMessage, K>>(path, { method: "POST", body })
    if (state() !== before) return
    chat.change((list) => changeMessage(list, message.id, (old) => ({ ...old, [field]: answer[field] })))
  }

  return {
    /** The same emoji again takes the reaction back. */
    react(message: ChatMessage, emoji: string) {
      const mine = message.reactions?.find(({ me }) => me)?.emoji
      return change(message, "reactions", "react", { emoji: mine === emoji ? null : emoji })
    },
    vote: (message: ChatMessage, options: number[]) => change(message, "poll", "vote", { options }),
    closePoll: (message: ChatMessage) => change(message, "poll", "poll/close"),
    async editMessage({ id, type, payload }: ChatMessage, newText: string) {
      const text = newText.trim()
      if (!text) throw new Error("Пустое сообщение")
      const inTurn = editLines.get(id) ?? runSerial()
      editLines.set(id, inTurn)
      await inTurn(async () => {
        let body: object = { content: text }
        if (type === "e2e" || chat.isSealed) {
          const key = await keys.require()
          body = { content: encryptPayload(key, { ...payload, text }), key_version: Math.max(key.version, 1) }
        }
        chat.checkAccount()
        const message = messageOf(await api<MessageReply>(`/api/messages/${id}`, { method: "PATCH", body }))
        const edited = mapMessage(message, chat.store.getState().chatKey) as ServerChatMessage
        chat.change((list) => replaceMessage(list, edited))
      })
    },
    async deleteMessage(id: number) {
      await api(`/api/messages/${id}`, { method: "DELETE" })
      chat.remove([id])
    },
    async hideMessage(id: number) {
      await api(`/api/messages/${id}/hide`, { method: "POST" })
      chat.remove([id])
    },
  }
}
