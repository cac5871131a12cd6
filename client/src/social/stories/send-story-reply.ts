import type { StoryKind } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { api } from "@/core/net/api.ts"
import { encryptPayload, fetchChatKey } from "@/core/vault/chat-keys.ts"
import type { StoryPayload } from "./story-payload.ts"

const PART_MAX = 80

export interface StoryReply {
  text: string
  reaction?: string
  /** The same over all tries: the answer of one may be lost after the author has got it. */
  client_id: string
}

/** Goes to the author's direct chat. */
export async function sendStoryReply(
  app: AppStore,
  author: User,
  kind: StoryKind,
  payload: StoryPayload | undefined,
  { text, reaction, client_id }: StoryReply,
): Promise<void> {
  const chat = await app.getState().createDirect(author)
  const key = await fetchChatKey(chat)
  if (!key) throw new Error("Ключ чата недоступен")
  const part = (payload?.text ?? payload?.caption)?.slice(0, PART_MAX)
  const story = { kind, ...(part && { text: part }), ...(reaction && { reaction }) }
  const body = {
    type: "e2e",
    content: encryptPayload(key, { t: "text", text, story }),
    key_version: Math.max(key.version, 1),
    client_id,
  }
  await api(`/api/chats/${chat.id}/messages`, { method: "POST", body, idemKey: client_id })
}
