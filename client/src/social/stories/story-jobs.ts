import type { PublishedReply, StoryKind } from "@contract/stories.ts"
import type { User } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { readDraft, writeDraft } from "@/conversation/shared/drafts.ts"
import { draftKey } from "@/conversation/shared/use-draft.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { compressImage } from "@/core/media/pictures.ts"
import { makeVideoThumb, reencodeVideo } from "@/core/media/videos.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { encryptPayload, newChatKey, sealKeyToMembers } from "@/core/vault/chat-keys.ts"
import { sealFile } from "@/core/vault/file-sealer.ts"
import { myIdentityPub, requireIdentity } from "@/core/vault/key-store.ts"
import { STORY_COLORS, STORY_LIMITS, type StoryPayload } from "./story-payload.ts"

/** What the composer hands over. */
interface StoryDraft {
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

export interface StoryJob {
  id: number
  kind: StoryKind
  phase: "prepare" | "upload" | "error"
  /** 0 to 1 */
  progress: number
  error: string
  args: StoryDraft
  /** An answer that was lost must not publish the story twice, nor a video be made smaller again for the next try. */
  once: ReturnType<typeof oneEffect>
  stop: AbortController
}

interface Steps {
  signal: AbortSignal
  onProgress: (done: number) => void
}

const TEXT_MAX = 700
const CAPTION_MAX = 300
/** A video may be a little over the limit that people are told. */
const SLACK_MS = 1000

async function prepareVideo(file: File, overlay: Blob | null | undefined, payload: StoryPayload, steps: Steps) {
  const look = await makeVideoThumb(file)
  if ((look.duration_ms ?? 0) > STORY_LIMITS.seconds * 1000 + SLACK_MS) {
    throw new Error(`Видео в истории — до ${STORY_LIMITS.seconds} секунд`)
  }
  const { blob, mime } = await reencodeVideo(file, steps)
  Object.assign(payload, look, { mime: mime || file.type || "video/mp4" })
  if (!overlay) return blob
  payload.ov = { len: overlay.size, mime: overlay.type || "image/png" }
  return new Blob([blob, overlay])
}

async function sealStory(draft: StoryDraft, steps: Steps): Promise<FormData> {
  const { me, kind, file, overlay, text = "", bg, caption = "", to } = draft
  const key = newChatKey()
  const payload: StoryPayload = { t: kind }
  if (kind === "text") {
    payload.text = text.trim().slice(0, TEXT_MAX)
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
  steps.onProgress(1)

  steps.signal.throwIfAborted()
  await requireIdentity()
  const formData = new FormData()
  formData.set("kind", kind)
  formData.set("content", encryptPayload(key, payload))
  formData.set("keys", JSON.stringify(sealKeyToMembers(key, [{ id: me.id, identity_pub: myIdentityPub() }, ...to])))
  if (media) {
    const sealed = await sealFile(key, media, steps.signal)
    if (sealed.size > STORY_LIMITS.bytes) {
      throw new Error(`Файл истории больше ${STORY_LIMITS.bytes / 1024 / 1024} МБ — выберите поменьше`)
    }
    formData.set("file", new Blob([sealed], { type: "application/octet-stream" }), "story.bin")
  }
  return formData
}

let lastId = 0

/** What is on its way or has failed, oldest first. It outlives the composer, but not the page. */
export const storyJobs = createStore<readonly StoryJob[]>(() => [])

const published = new Set<(reply: PublishedReply) => void>()
export function onStoryPublished(listener: (reply: PublishedReply) => void): () => void {
  published.add(listener)
  return () => void published.delete(listener)
}

const change = (id: number, patch: Partial<StoryJob>) =>
  storyJobs.setState((jobs) => jobs.map((job) => (job.id === id ? { ...job, ...patch } : job)), true)

function uploadStory({ id, args, once }: StoryJob, steps: Steps): Promise<PublishedReply> {
  const post = (idemKey: string, formData: FormData) => {
    change(id, { phase: "upload", progress: 0 })
    const { signal, onProgress: onUpload } = steps
    return api<PublishedReply>("/api/stories", { method: "POST", formData, idemKey, signal, onUpload })
  }
  return once(id, post, () => sealStory(args, steps))
}

async function runStoryJob(job: StoryJob): Promise<void> {
  const { id, stop } = job
  const { signal } = stop
  change(id, { phase: "prepare", progress: 0, error: "" })
  const onProgress = (done: number) => {
    const progress = Math.round(Math.min(1, Math.max(0, done)) * 100) / 100
    if (storyJobs.getState().some((one) => one.id === id && one.progress !== progress)) change(id, { progress })
  }
  try {
    const reply = await uploadStory(job, { signal, onProgress })
    if (signal.aborted) return
    dropStoryJob(id)
    for (const listener of published) listener(reply)
  } catch (error) {
    if (!signal.aborted) change(id, { phase: "error", error: (error as Error).message || "Не удалось загрузить" })
  }
}

export function enqueueStory(args: StoryDraft): number {
  const head = { id: ++lastId, kind: args.kind, args, once: oneEffect(), stop: new AbortController() }
  const job: StoryJob = { ...head, phase: "prepare", progress: 0, error: "" }
  storyJobs.setState((jobs) => [...jobs, job], true)
  void runStoryJob(job)
  return job.id
}

export function retryStoryJob(id: number): void {
  const job = storyJobs.getState().find((one) => one.id === id && one.phase === "error")
  if (job) void runStoryJob(job)
}

/** Its words wait in the composer's drafts while the page is out of sight, from where it may not come back. */
function keepWords({ args: { me, text, caption } }: StoryJob, isKept: boolean): void {
  for (const [name, words] of Object.entries({ story_text: text, story_caption: caption })) {
    const key = draftKey(name, me.id)
    const kept = readDraft(key)
    if (words && isKept && !kept) writeDraft(key, words)
    if (words && !isKept && kept === words) writeDraft(key, null)
  }
}

export function dropStoryJob(id: number): void {
  const job = storyJobs.getState().find((one) => one.id === id)
  if (!job) return
  job.stop.abort()
  keepWords(job, false)
  storyJobs.setState((jobs) => jobs.filter((job) => job.id !== id), true)
}

globalThis.document?.addEventListener("visibilitychange", () => {
  for (const job of storyJobs.getState()) keepWords(job, document.visibilityState === "hidden")
})

askBeforeLoss(() => storyJobs.getState().length > 0)

// Under the next account they would publish one person's photo in another's name.
onAccountWipe(() => {
  for (const { id } of storyJobs.getState()) dropStoryJob(id)
})
