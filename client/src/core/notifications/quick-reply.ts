import type { Chat } from "@contract/chat.ts"
import type { MessageReply } from "@contract/message.ts"
import { messageOf } from "../chats/message-of.ts"
import { notifyBridge } from "../native/native.ts"
import { api, newSendId } from "../net/api.ts"
import { oneEffect } from "../net/one-effect.ts"
import { encryptPayload, fetchChatKey, hasChatKey } from "../vault/chat-keys.ts"
import { isDeviceLocked } from "../vault/key-store.ts"

declare global {
  interface Window {
    /** Called by the phone shell with an answer typed into a notification. */
    __vmQuickReply?: (chatId: number | string, text: string, tag: string) => Promise<void>
  }
}

async function send(chat: Chat, text: string, client_id: string) {
  // In a group with topics the answer belongs to what it answers.
  const topic_id = chat.last_message?.topic_id ?? undefined
  let body: Record<string, unknown> = { type: "text", content: text, client_id }
  if (chat.type !== "bot" || (await hasChatKey(chat.id))) {
    // The key would wait for the PIN, for hours perhaps, and the shell with it.
    if (await isDeviceLocked()) throw new Error("locked")
    const key = await fetchChatKey(chat)
    if (!key) throw new Error("no chat key")
    const content = encryptPayload(key, { t: "text", text })
    body = { type: "e2e", content, key_version: key.version || 1, client_id, topic_id }
  }
  messageOf(await api<MessageReply>(`/api/chats/${chat.id}/messages`, { method: "POST", body }))
}

/** Lets the phone shell's notifications answer a chat, until the returned function is called. */
export function installQuickReply(getChats: () => Chat[]): () => void {
  const bridge = notifyBridge()
  if (!bridge) return () => {}
  // Only the answer may have been lost: given back and sent again, the words arrive once.
  const once = oneEffect(newSendId)

  const reply = async (chatId: number | string, text: string, tag: string) => {
    const chat = getChats().find(({ id }) => String(id) === String(chatId))
    const done = { tag, chat_id: String(chatId) }
    try {
      if (!chat || chat.type === "channel") throw new Error("no chat to answer in")
      await once([chatId, text], (sendId) => send(chat, text, sendId))
    } catch {
      // The shell gives the text back to the person.
      return bridge.replyDone({ ...done, ok: false, text }).catch(() => {})
    }
    // Looked up before the answer is sent: what comes meanwhile, nobody has seen.
    const last = chat?.last_message?.id
    if (last) {
      const body = { up_to_message_id: last }
      api(`/api/chats/${chatId}/read`, { method: "POST", body }).catch(() => {})
    }
    await bridge.replyDone({ ...done, ok: true }).catch(() => {})
  }
  window.__vmQuickReply = reply
  return () => {
    if (window.__vmQuickReply === reply) delete window.__vmQuickReply
  }
}
