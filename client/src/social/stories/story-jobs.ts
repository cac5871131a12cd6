/*
 * Publishes stories in the background, independent of the screen they were made on. `enqueueStory`
 * puts a job into `storyJobs` and starts `runStoryJob`, which has the story sealed and posted and
 * writes phase and progress back for the interface. A success removes the job and then tells the
 * `onStoryPublished` listeners; a failure leaves it in the list for `retryStoryJob` or
 * `dropStoryJob`.
 */
import type { PublishedReply, StoryKind } from "@contract/stories.ts"
import { createStore } from "zustand/vanilla"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { NO_CONNECTION } from "@/core/net/transport.ts"
import { draftKey, readDraft, writeDraft } from "@/core/vault/drafts.ts"
import type { Steps, StoryDraft } from "./seal-story.ts"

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
  /**
   * One for the job's whole life, retries included: once aborted, the job can't run again, which
   * is why only `dropStoryJob` does it.
   */
  stop: AbortController
}

let lastId = 0

/** What is on its way or has failed, oldest first. It outlives the composer, but not the page. */
export const storyJobs = createStore<readonly StoryJob[]>(() => [])

const published = new Set<(reply: PublishedReply) => void>()
export function onStoryPublished(listener: (reply: PublishedReply) => void): () => void {
  published.add(listener)
  return () => void published.delete(listener)
}

/**
 * An id that is gone matches nothing, so a late report can't bring a dropped job back.
 */
const change = (id: number, patch: Partial<StoryJob>) =>
  storyJobs.setState((jobs) => jobs.map((job) => (job.id === id ? { ...job, ...patch } : job)), true)

function uploadStory({ id, args, once }: StoryJob, steps: Steps): Promise<PublishedReply> {
  const post = (idemKey: string, formData: FormData) => {
    // Sealing had its own progress; the upload counts from 0 again.
    change(id, { phase: "upload", progress: 0 })
    const { signal, onProgress: onUpload } = steps
    return api<PublishedReply>("/api/stories", { method: "POST", formData, idemKey, signal, onUpload })
  }
  return once(id, post, async () => {
    // The sealing code is fetched when first needed, so a failed import is told as a missing
    // connection.
    const { sealStory } = await import("./seal-story.ts").catch(() => {
      throw new Error(NO_CONNECTION)
    })
    return sealStory(args, steps)
  })
}

async function runStoryJob(job: StoryJob): Promise<void> {
  const { id, stop } = job
  const { signal } = stop
  change(id, { phase: "prepare", progress: 0, error: "" })
  const onProgress = (done: number) => {
    // Rounded to hundredths, so 0.4267 becomes 0.43, and small steps that change nothing visible
    // don't wake the subscribers.
    const progress = Math.round(Math.min(1, Math.max(0, done)) * 100) / 100
    if (storyJobs.getState().some((job) => job.id === id && job.progress !== progress)) change(id, { progress })
  }
  try {
    const reply = await uploadStory(job, { signal, onProgress })
    // Dropped while the answer was under way: nobody is told.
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

/**
 * Only a failed job starts again, so a second quick press finds it in "prepare" and does nothing.
 */
export function retryStoryJob(id: number): void {
  const job = storyJobs.getState().find((job) => job.id === id && job.phase === "error")
  if (job) void runStoryJob(job)
}

/** Its words wait in the composer's drafts while the page is out of sight, from where it may not come back. */
function keepWords({ args: { me, text, caption } }: StoryJob, isKept: boolean): void {
  // A draft already there wins over the job's words. On return a draft is removed only if it still
  // equals them, so newer typing survives.
  for (const [name, words] of Object.entries({ story_text: text, story_caption: caption })) {
    const key = draftKey(name, me.id)
    const kept = readDraft(key)
    if (words && isKept && !kept) writeDraft(key, words)
    if (words && !isKept && kept === words) writeDraft(key, null)
  }
}

export function dropStoryJob(id: number): void {
  const job = storyJobs.getState().find((job) => job.id === id)
  if (!job) return
  // Aborted first, so that the run ends without reporting an error.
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
  // Each drop puts a new array into the store; this loop goes on over the old one.
  for (const { id } of storyJobs.getState()) dropStoryJob(id)
})
