import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { apiBlob } from "@/core/net/uploads.ts"
import { decryptFile, decryptPayload, unsealWithIdentity } from "@/core/vault/chat-keys.ts"
import type { StoryPayload } from "./story-payload.ts"

export interface OpenStory {
  payload: StoryPayload
  /** Object URLs. */
  url: string | null
  overlay: string | null
}

/** What was opened stays open: going back loads nothing again. */
const opened = new Map<number, Promise<OpenStory>>()

export function evictStory(id: number): void {
  const story = opened.get(id)
  opened.delete(id)
  story?.then(
    ({ url, overlay }) => {
      for (const one of [url, overlay]) if (one) URL.revokeObjectURL(one)
    },
    () => {},
  )
}

onAccountWipe(() => {
  for (const id of [...opened.keys()]) evictStory(id)
})

async function open({ id, content, sealed_key, has_file }: Story, author: User): Promise<OpenStory> {
  if (!sealed_key || !author.identity_pub) throw new Error("Нет ключа истории")
  const key = await unsealWithIdentity(author.identity_pub, sealed_key)
  const payload = decryptPayload(key, content) as StoryPayload | { t: "error" }
  if (payload.t === "error") throw new Error("Историю не удалось расшифровать")
  if (!has_file) return { payload, url: null, overlay: null }

  const sealed = new Uint8Array(await (await apiBlob(`/api/stories/${id}/file`)).arrayBuffer())
  const bytes = decryptFile(key, sealed)
  const { ov, mime = "application/octet-stream" } = payload
  const length = Number(ov?.len)
  const cut = length > 0 && length < bytes.length ? bytes.length - length : bytes.length
  const overlayType = ov?.mime === "image/webp" ? "image/webp" : "image/png"
  return {
    payload,
    url: URL.createObjectURL(new Blob([bytes.slice(0, cut)], { type: mime })),
    overlay: cut < bytes.length ? URL.createObjectURL(new Blob([bytes.slice(cut)], { type: overlayType })) : null,
  }
}

export function openStory(story: Story, author: User): Promise<OpenStory> {
  const known = opened.get(story.id)
  if (known) return known
  const opening = open(story, author)
  opened.set(story.id, opening)
  opening.catch(() => opened.get(story.id) === opening && opened.delete(story.id))
  return opening
}
