import { sleep } from "../base/async.ts"

/** Seconds. Where a recording finds out how long it is. */
const PAST_ANY_END = 1e101
const PATIENCE_MS = 5000

/**
 * Recorders leave the length out of their files, and without it nobody can wind them forward. Call it with the metadata;
 * afterwards the element is at its start again.
 */
export async function findLength(media: HTMLMediaElement): Promise<void> {
  if (Number.isFinite(media.duration)) return
  const isThere = new Promise<void>((resolve) => media.addEventListener("timeupdate", () => resolve(), { once: true }))
  media.currentTime = PAST_ANY_END
  // Over a slow line it would take as long as the whole file.
  await Promise.race([isThere, sleep(PATIENCE_MS)])
  media.currentTime = 0
}
