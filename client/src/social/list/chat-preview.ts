import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { useEffect, useRef, useState } from "react"
import { isBotOrChannel } from "@/conversation/shared/chat-rights.ts"
import { decodeMessage } from "@/conversation/shared/decode.ts"
import { previewText } from "@/conversation/shared/preview-text.ts"
import { listen } from "@/core/base/window-events.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { type ChatKey, fetchChatKey, localChatKey, recordedChatKey } from "@/core/vault/chat-keys.ts"

const NO_KEY = "🔒 Сообщение"
/** A device may lack many keys: asked for all at once, they would hold up everything else. */
const AT_ONCE = 4

const waiting: (() => void)[] = []
let running = 0

async function inTurn<T>(job: () => Promise<T>): Promise<T> {
  if (running >= AT_ONCE) await new Promise<void>((start) => waiting.push(start))
  else running++
  try {
    return await job()
  } finally {
    const next = waiting.shift()
    if (next) next()
    else running--
  }
}

/** Opened previews by chat, so that a list drawn again has them at once. */
const opened = new Map<number, { message: Pick<Message, "id" | "content">; text: string }>()
onAccountWipe(() => opened.clear())

function heldPreview(chatId: number, message: Message): string | undefined {
  const held = opened.get(chatId)
  return held?.message.id === message.id && held.message.content === message.content ? held.text : undefined
}

/** Undefined when none of the keys opens the message. */
async function openWith(
  keys: ((chat: Chat) => Promise<ChatKey | null>)[],
  chat: Chat,
  message: Message,
): Promise<string | undefined> {
  for (const findKey of keys) {
    const found = decodeMessage(message, await findKey(chat))
    if (found.payload.t === "error") continue
    const text = previewText(found)
    opened.set(chat.id, { message, text })
    return text
  }
}

/**
 * One line of the chat's last message; undefined until the first one's seal is opened, and the old one until a new
 * one's is.
 */
export function useChatPreview(chat: Chat, last: Message | undefined): string | undefined {
  const sealed = last?.type === "e2e" && !isBotOrChannel(chat) ? last : null
  const known = sealed ? heldPreview(chat.id, sealed) : last ? previewText(decodeMessage(last, null)) : ""
  const shown = useRef<string>(undefined)
  if (known !== undefined) shown.current = known
  const [, redraw] = useState(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the chat's record changes with every mark, its message doesn't
  useEffect(() => {
    if (!sealed || known !== undefined) return
    let current = true
    let stopWaiting = () => {}
    const show = (text: string) => {
      shown.current = text
      redraw((count) => count + 1)
    }
    const open = async () => {
      stopWaiting()
      try {
        const text =
          (await openWith([localChatKey], chat, sealed)) ??
          (await inTurn(async () => (current ? openWith([recordedChatKey, fetchChatKey], chat, sealed) : "")))
        if (text === undefined) throw new Error("No key opens the message")
        if (current) show(text)
      } catch {
        if (!current) return
        show(NO_KEY)
        // Without a connection no key comes.
        stopWaiting = listen("vm:socket-connect", open)
      }
    }
    void open()
    return () => {
      current = false
      stopWaiting()
    }
  }, [chat.id, sealed?.id, sealed?.content, chat.key?.key_version])

  return shown.current
}
