import { makeImageThumb } from "@/core/media/pictures.ts"
import { makeVideoThumb, type ReencodeOptions } from "@/core/media/videos.ts"
import { ApiError } from "@/core/net/api.ts"
import { checkFileSize } from "@/core/net/uploads.ts"
import { type ChatKey, decryptPayload, encryptPayload } from "@/core/vault/chat-keys.ts"
import { sealFile } from "@/core/vault/file-sealer.ts"
import type { MediaPayload } from "../shared/message.ts"
import { type OutboxItem, outboxFile } from "./outbox-store.ts"
import { prepareMedia } from "./prepare-media.ts"

/** What is sent of a picked file, most often a smaller one, and what its message says of it. */
export async function prepareFile(
  file: File,
  old: Pick<MediaPayload, "text"> & Partial<MediaPayload>,
  path: string,
  options: ReencodeOptions,
): Promise<{ blob: Blob; payload: MediaPayload }> {
  const media = await prepareMedia(file, options)
  // A picture for one view that this browser can't open would go out as a file, and could be looked at for ever.
  if (old.once && media.kind === "file") throw new ApiError("Не удалось открыть картинку", { status: 415 })
  const { blob, mime, kind, name } = media
  await checkFileSize(path, blob.size)
  const video = kind === "video" ? await makeVideoThumb(file) : {}
  // What may be seen once has no small picture: that would be a second look.
  const thumb = old.once ? undefined : kind === "image" ? ((await makeImageThumb(file)) ?? undefined) : video.thumb
  const payload: MediaPayload = {
    ...old,
    ...video,
    t: kind,
    name,
    mime,
    size: blob.size,
    w: media.w ?? video.w ?? old.w,
    h: media.h ?? video.h ?? old.h,
    duration_ms: old.duration_ms ?? video.duration_ms,
    thumb,
  }
  return { blob, payload }
}

/** Makes of a picked photo or video what is sent. What can't be sent is refused for good. Without a key it isn't sealed. */
export async function makeReady(
  item: OutboxItem,
  picked: Blob,
  key: ChatKey | null,
  options: ReencodeOptions,
): Promise<OutboxItem> {
  const old = key ? decryptPayload<MediaPayload>(key, item.fields?.content ?? "") : (item.payload as MediaPayload)
  const file = new File([picked], old.name, { type: picked.type })
  const { blob, payload } = await prepareFile(file, old, `/api/chats/${item.chat_id}/messages`, options)
  const ready = { ...item, raw: undefined, mime: payload.mime }
  if (!key) return { ...ready, file: blob, payload }
  const version = String(Math.max(key.version, 1))
  // A large file takes its time to seal.
  const isSealed = blob === file && item.fields?.key_version === version
  const sealed = (isSealed && (await outboxFile(item))) || (await sealFile(key, blob, options.signal))
  options.signal?.throwIfAborted()
  const fields = { ...item.fields, content: encryptPayload(key, payload), key_version: version }
  return { ...ready, fields, file: sealed, plain: blob }
}
