import type { Chat } from "@contract/chat.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { hasChatKey } from "@/core/vault/chat-keys.ts"
import { isBotOrChannel } from "../shared/chat-rights.ts"
import { type ChatMessage, hasServerId, type MessagePayload } from "../shared/message.ts"
import { isMediaMessage } from "../shared/payload.ts"
import { isViewOnce } from "../shared/preview-text.ts"
import type { Conversation } from "./conversation.ts"
import { createConversation } from "./create-conversation.ts"
import { isWaiting } from "./outbox.ts"
import { plainRendering } from "./plain-rendering.ts"

/** Where it was, a live location is known at its beginning only. */
function withoutLife(payload: MessagePayload): MessagePayload {
  if (payload.t !== "live") return payload
  const { lat, lon, acc } = payload
  return { t: "location", lat, lon, acc }
}

/** A file that came in no message has no sender. */
type Forwarded = Pick<ChatMessage, "payload" | "meta"> & Partial<ChatMessage>

async function send(there: Conversation, target: Chat, message: Forwarded, blob?: Blob): Promise<void> {
  if (isViewOnce(message)) throw new Error("Фото и видео на один просмотр не пересылаются")
  const forwardFrom = message.sender?.display_name || message.meta.forward?.from
  const isPlain = isBotOrChannel(target) && !(await hasChatKey(target.id))

  if (isMediaMessage(message)) {
    if (!blob) throw new Error("Файл недоступен")
    const { payload } = message
    const { t: kind, name, text: caption } = payload
    const mime = blob.type || payload.mime
    if (isPlain && target.type === "bot" && !/^(image|video)\//.test(mime)) {
      throw new Error("Боту можно переслать только фото или видео")
    }
    const { w, h, duration_ms, thumb, round, wave } = payload
    return there.sendBlob({ blob, mime, kind, name, caption, w, h, duration_ms, thumb, round, wave, forwardFrom })
  }
  const payload = withoutLife(message.payload)
  if (!isPlain && (payload.t === "location" || payload.t === "contact")) {
    await there.sendCard(payload, { forward_from: forwardFrom })
    return
  }
  const text = plainRendering({ ...message, payload })
  if (!text.trim()) throw new Error("Нечего пересылать")
  return there.sendText(text, { forwardFrom })
}

/**
 * Returns what puts copies of messages into another chat, in the order of its calls. A file has to come along: it is
 * sealed anew. What lies in the other chat's outbox counts as sent; what is refused leaves no copy there.
 */
export function forwardTo(app: AppStore, target: Chat) {
  // Never started: it only sends.
  const there = createConversation({ app, chat: target })
  return async function forwardMessage(message: Forwarded, blob?: Blob): Promise<void> {
    try {
      await send(there, target, message, blob)
    } catch (error) {
      if (isWaiting(error)) return
      for (const copy of there.getState().messages) {
        if (copy.failed && !copy.netFail && !hasServerId(copy)) there.removeLocal(copy.id)
      }
      throw error
    }
  }
}
