import type { UploadReply, UploadStateReply } from "@contract/message.ts"
import { sleep } from "@/core/base/async.ts"
import { ApiError, type ApiOptions, api } from "@/core/net/api.ts"
import { NO_ANSWER } from "@/core/net/transport.ts"
import { withLimit } from "@/core/net/uploads.ts"

export const RESUMABLE_UPLOAD_MIN = 4_194_304
const UPLOAD_CHUNK_SIZE = 1_048_576
const SMALLEST_CHUNK = 65_536
const SLICE_TIMEOUT_MS = 60_000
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

  let chunk = UPLOAD_CHUNK_SIZE
  let repeats = 0
  onProgress?.(received / size)
  while (received < size) {
    const before = received
    let failure: unknown
    try {
      const raw = blob.slice(before, before + chunk)
      const put = call<UploadStateReply>(`/${id}?offset=${before}`, { method: "PUT", raw }, SLICE_TIMEOUT_MS)
      received = receivedOf(await put)
    } catch (error) {
      const { status = 0, message } = error as ApiError
      // Of a slice that is cut off nothing stays: a slow line gets as much as it can carry in that time.
      if (message === NO_ANSWER) chunk = Math.max(SMALLEST_CHUNK, chunk / 2)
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
