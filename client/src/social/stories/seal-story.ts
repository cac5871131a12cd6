/*
 * Turns a draft into the encrypted form that is posted for a story. Media is prepared first,
 * because this step also writes its type, size and overlay length into the payload; then the
 * payload is encrypted, its key is sealed for the recipients, and the file is sealed with the same
 * key. Encrypting the payload any earlier would lose those fields.
 */
import type { StoryKind } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { compressImage } from "@/core/media/pictures.ts"
import { makeVideoThumb, reencodeVideo } from "@/core/media/videos.ts"
import { encryptPayload, newChatKey, sealKeyToMembers } from "@/core/vault/chat-keys.ts"
import { sealFile } from "@/core/vault/file-sealer.ts"
import { myIdentityPub, requireIdentity } from "@/core/vault/key-store.ts"
import { STORY_COLORS, STORY_LIMITS, type StoryPayload } from "./story-payload.ts"

/** What the composer hands over. */
export interface StoryDraft {
  me: User
  kind: StoryKind
  file?: File | null
  /** Drawn over a video. */
  overlay?: Blob | null
  text?: string
  bg?: string
  caption?: string
  /** Contacts who have a key. */
  to: User[]
}

export interface Steps {
  signal: AbortSignal
  onProgress: (done: number) => void
}

const TEXT_MAX = 700
const CAPTION_MAX = 300
/** A video may be a little over the limit that people are told. */
const SLACK_MS = 1000

/**
 * Returns the bytes to seal and fills `payload` in place with what a viewer needs to show them.
 */
async function prepareVideo(file: File, overlay: Blob | null | undefined, payload: StoryPayload, steps: Steps) {
  const look = await makeVideoThumb(file)
  // Checked before the costly re-encoding. Exactly one second over the limit still passes, and so
  // does a video whose duration is unknown, as it counts as 0.
  if ((look.duration_ms ?? 0) > STORY_LIMITS.seconds * 1000 + SLACK_MS) {
    throw new Error(`Видео в истории — до ${STORY_LIMITS.seconds} секунд`)
  }
  const { blob, mime } = await reencodeVideo(file, steps)
  // The type from the re-encoding goes last to win over anything of that name in `look`; the
  // source file's type is the next choice.
  Object.assign(payload, look, { mime: mime || file.type || "video/mp4" })
  if (!overlay) return blob
  // `open` cuts this many bytes off the end, so the length must be exactly the overlay's and the
  // overlay must come last: 5000 bytes of video and 300 of overlay make a file of 5300 with `len`
  // 300.
  payload.ov = { len: overlay.size, mime: overlay.type || "image/png" }
  return new Blob([blob, overlay])
}

/** What is posted: words and picture sealed for each of them. */
export async function sealStory(draft: StoryDraft, steps: Steps): Promise<FormData> {
  const { me, kind, file, overlay, text = "", bg, caption = "", to } = draft
  const key = newChatKey()
  const payload: StoryPayload = { t: kind }
  if (kind === "text") {
    payload.text = text.trim().slice(0, TEXT_MAX)
    // A colour that isn't in the list falls back to the first one.
    payload.bg = STORY_COLORS.find((color) => color === bg) ?? STORY_COLORS[0]
  }
  if (caption.trim()) payload.caption = caption.trim().slice(0, CAPTION_MAX)

  let media: Blob | undefined
  if (kind === "image" && file) {
    const { blob, mime, w, h } = await compressImage(file, { maxDim: 1600, quality: 0.8 })
    Object.assign(payload, { mime, w, h })
    media = blob
  }
  if (kind === "video" && file) media = await prepareVideo(file, overlay, payload, steps)
  // Reported for every kind, so text and pictures, which give no progress of their own, also reach
  // the end.
  steps.onProgress(1)

  // An abort during the preparation stops here, before any key is sealed.
  steps.signal.throwIfAborted()
  await requireIdentity()
  const formData = new FormData()
  formData.set("kind", kind)
  formData.set("content", encryptPayload(key, payload))
  // The author is added to the recipients: without a sealed copy of the key they couldn't open
  // their own story.
  formData.set("keys", JSON.stringify(sealKeyToMembers(key, [{ id: me.id, identity_pub: myIdentityPub() }, ...to])))
  if (media) {
    const sealed = await sealFile(key, media, steps.signal)
    // The limit is held against the sealed size, since that is what is uploaded.
    if (sealed.size > STORY_LIMITS.bytes) {
      throw new Error(`Файл истории больше ${STORY_LIMITS.bytes / 1024 / 1024} МБ — выберите поменьше`)
    }
    formData.set("file", new Blob([sealed], { type: "application/octet-stream" }), "story.bin")
  }
  return formData
}
