/*
 * Decrypts stories for viewing and keeps the results by story id. `openStory` hands out one
 * promise per story, and `open` behind it unseals the key, reads the payload and, if there is a
 * file, downloads and splits it into object URLs. Those URLs belong to the map here: deleting a
 * story or wiping the account revokes them, so callers must not revoke them themselves.
 */
import type { Story } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { pictureUrl } from "@/core/media/pictures.ts"
import { videoUrl } from "@/core/media/videos.ts"
import { api } from "@/core/net/api.ts"
import { apiBlob } from "@/core/net/uploads.ts"
import { decryptPayload, toChatKey, unsealWithIdentity } from "@/core/vault/chat-keys.ts"
import { openFile } from "@/core/vault/file-sealer.ts"
import { readStoryPayload, type StoryPayload } from "./story-payload.ts"

export interface OpenStory {
  payload: StoryPayload
  /** Object URLs. */
  url: string | null
  overlay: string | null
}

/** What was opened stays open: going back loads nothing again. */
const opened = new Map<number, Promise<OpenStory>>()

/**
 * The entry leaves the map at once, but the URLs are revoked when the opening settles. A story
 * evicted while it still loads is thus cleaned up too; a failed one has no URLs to hand back.
 */
function evictStory(id: number): void {
  const story = opened.get(id)
  opened.delete(id)
  story?.then(
    ({ url, overlay }) => {
      for (const made of [url, overlay]) if (made) URL.revokeObjectURL(made)
    },
    () => {},
  )
}

export async function deleteStory(id: number): Promise<void> {
  await api(`/api/stories/${id}`, { method: "DELETE" })
  evictStory(id)
}

onAccountWipe(() => {
  for (const id of [...opened.keys()]) evictStory(id)
})

/**
 * The return type `never` lets this stand in a `catch` or after `??` without adding anything to
 * the type of the result.
 */
const unreadable = (cause?: unknown): never => {
  throw new Error("Историю не удалось расшифровать", { cause })
}

async function open({ id, content, sealed_key, has_file }: Story, author: User): Promise<OpenStory> {
  if (!sealed_key || !author.identity_pub) throw new Error("Нет ключа истории")
  const key = await unsealWithIdentity(author.identity_pub, sealed_key).catch(unreadable)
  const payload = readStoryPayload(decryptPayload(key, content)) ?? unreadable()
  if (!has_file) return { payload, url: null, overlay: null }

  const sealed = await apiBlob(`/api/stories/${id}/file`)
  // `openFile` takes a chat key, so the story's single key is wrapped as version 1 of one.
  const file = await openFile(toChatKey(new Map([[1, key]])), sealed, "").catch(unreadable)
  const { ov, mime = "application/octet-stream" } = payload
  // An overlay lies behind the video in the same file. With 1000 bytes and `ov.len` of 200 the cut
  // is at 800: bytes 0 to 799 are the video, the rest is the overlay. A length of zero, or one not
  // below the file size, leaves the file whole and the overlay null.
  const cut = ov && ov.len < file.size ? file.size - ov.len : file.size
  const shown = file.slice(0, cut, mime)
  return {
    payload,
    overlay: ov && cut < file.size ? await pictureUrl(file.slice(cut, file.size, ov.mime)) : null,
    url: await (payload.t === "video" ? videoUrl : pictureUrl)(shown),
  }
}

export function openStory(story: Story, author: User): Promise<OpenStory> {
  const known = opened.get(story.id)
  if (known) return known
  const opening = open(story, author)
  opened.set(story.id, opening)
  // A failed opening is forgotten so that the next call tries anew. The comparison protects a
  // newer promise stored under the same id after an eviction. The caller still gets the rejection,
  // as `opening` itself is returned.
  opening.catch(() => opened.get(story.id) === opening && opened.delete(story.id))
  return opening
}
