import type { UploadReply, UploadStateReply } from "@contract/message.ts"
import { sleep } from "@/core/base/async.ts"
import { ApiError, type ApiOptions, api } from "@/core/net/api.ts"
import { NO_ANSWER } from "@/core/net/transport.ts"
import { withLimit } from "@/core/net/uploads.ts"

const SMALLEST_SLICE = 65_536
/** What a slow line carries in a few seconds: of a slice that is cut off nothing stays. */
export const FIRST_SLICE = 262_144
const LARGEST_SLICE = 1_048_576
/** A slice that is there sooner is followed by a larger one. */
const QUICK_MS = 2000
/** For the first slice. The others get twice as long as they should take: a line that has fallen silent tells nobody. */
const SLICE_TIMEOUT_MS = 20_000
const SHORTEST_TIMEOUT_MS = 5000
const LONGEST_TIMEOUT_MS = 60_000
const ASK_TIMEOUT_MS = 20_000
const MAX_REPEATS = 3

interface UploadOptions {
  signal?: AbortSignal
  /** 0 to 1 */
  onProgress?: (done: number) => void
  /** An upload to go on with. */
  uploadId?: string
  /** Told before the first byte goes out. */
  onId?: (id: string) => Promise<void>
}

function receivedOf({ received }: Partial<UploadStateReply>): number {
  if (typeof received !== "number") throw new ApiError(NO_ANSWER)
  return received
}

/** Hands a sealed file over slice by slice, going on where the server stopped. Returns the upload's id. */
export async function resumableUpload(
  blob: Blob,
  { signal, onProgress, uploadId, onId }: UploadOptions = {},
): Promise<string> {
  const { size } = blob
  const call = <T>(path: string, options: ApiOptions = {}, ms = ASK_TIMEOUT_MS) =>
    withLimit(ms, signal, (limit) => api<T>(`/api/uploads${path}`, { ...options, signal: limit }))
  const ask = async (id: string) => receivedOf(await call<UploadStateReply>(`/${id}`))

  let id = uploadId
  let received = 0
  try {
    if (id) received = await ask(id)
  } catch (error) {
    if ((error as ApiError).status !== 404) throw error
    // The server let go of it.
    id = undefined
  }
  if (!id) {
    id = (await call<UploadReply>("", { method: "POST", body: { size } })).id
    await onId?.(id)
  }

  let slice = FIRST_SLICE
  let limit = SLICE_TIMEOUT_MS
  let repeats = 0
  onProgress?.(received / size)
  while (received < size) {
    const before = received
    const begun = performance.now()
    let failure: unknown
    try {
      const raw = blob.slice(before, before + slice)
      received = receivedOf(await call<UploadStateReply>(`/${id}?offset=${before}`, { method: "PUT", raw }, limit))
      const took = performance.now() - begun
      const next = took < QUICK_MS ? Math.min(LARGEST_SLICE, slice * 2) : slice
      limit = Math.min(LONGEST_TIMEOUT_MS, Math.max(SHORTEST_TIMEOUT_MS, (2 * took * next) / slice))
      slice = next
    } catch (error) {
      const { status = 0 } = error as ApiError
      if (status === 0) {
        // A bad line gets as much as it can carry between two breaks.
        slice = Math.max(SMALLEST_SLICE, slice / 2)
        limit = Math.min(LONGEST_TIMEOUT_MS, limit * 2)
      }
      // The server holds more or less than thought: an earlier answer was lost.
      if (status === 409) received = await ask(id)
      else if (status >= 400 && status < 500 && status !== 429) throw error
      failure = error
    }
    if (received > before) repeats = 0
    else if (++repeats > MAX_REPEATS) throw failure ?? new ApiError(NO_ANSWER)
    else await sleep(1000 * repeats, signal)
    onProgress?.(received / size)
  }
  return id
}
