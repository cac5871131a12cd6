/*
 * Sends a reply or reaction to a story as an encrypted message in the author's direct chat, which
 * `createDirect` supplies first. The message quotes the start of the story's words, so it can be
 * understood without opening the story. Sealing and sending are handed as two steps to `once`,
 * which ties repeated tries together.
 */
import type { MessageReply } from "@contract/message.ts"
import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { messageOf } from "@/core/chats/message-of.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { encryptPayload, fetchChatKey } from "@/core/vault/chat-keys.ts"
import type { StoryPayload } from "./story-payload.ts"

const PART_MAX = 80

interface StoryReply {
  text: string
  reaction?: string
}

/** A try may reach the author although its answer is lost. The next one may come from a story opened anew. */
const once = oneEffect()

/** Goes to the author's direct chat. */
export async function sendStoryReply(
  app: AppStore,
  author: User,
  { id, kind }: Story,
  payload: StoryPayload | undefined,
  { text, reaction }: StoryReply,
): Promise<void> {
  const chat = await app.getState().createDirect(author)
  const seal = async () => {
    const key = await fetchChatKey(chat)
    if (!key) throw new Error("Ключ чата недоступен")
    // The story's text goes before its caption, cut to 80 characters. With neither, or without a
    // payload, the reply carries just the kind of story.
    const part = (payload?.text ?? payload?.caption)?.slice(0, PART_MAX)
    const story = { kind, ...(part && { text: part }), ...(reaction && { reaction }) }
    // A key version below 1 is sent as 1.
    return { content: encryptPayload(key, { t: "text", text, story }), key_version: Math.max(key.version, 1) }
  }
  const send = async (client_id: string, sealed: Awaited<ReturnType<typeof seal>>) => {
    const body = { type: "e2e", ...sealed, client_id }
    // The same id goes in the body and as the idempotency key, so a repeated request can be
    // recognised as the same message.
    messageOf(await api<MessageReply>(`/api/chats/${chat.id}/messages`, { method: "POST", body, idemKey: client_id }))
  }
  // The same person, story, text and reaction make the same reply; a change in one of them makes a
  // new one.
  await once([app.getState().user.id, id, text, reaction], send, seal)
}
