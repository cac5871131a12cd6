import type { ConfigReply, MeReply } from "@contract/auth.ts"
import { writeKey } from "../base/storage.ts"
import { apiBases, baseReady, getBase, reprobeBases, rotateBase } from "./mirrors.ts"
import { getCachedUser } from "./session.ts"
import {
  ApiError,
  apiFetch,
  bearer,
  NO_ANSWER,
  NO_CONNECTION,
  parseBody,
  readBody,
  readParts,
  refusal,
  requestToken,
  tokenAfter,
} from "./transport.ts"

interface FileLimits {
  /** Megabytes of 1,048,576 bytes. */
  mb: number
  premiumMb: number
}

interface UploadResponse {
  status: number
  ok: boolean
  json: () => Record<string, unknown>
}

interface UploadRequest {
  method: string
  headers?: Record<string, string>
  body: XMLHttpRequestBodyInit
  signal?: AbortSignal
}

interface FileLimit {
  path: RegExp
  /** Megabytes; "chat": the server's limit, higher with Premium. */
  mb: number | "chat"
  word: string
}

const MB = 1_048_576
const UPLOAD_BROKEN = "Связь прервалась во время отправки файла — попробуйте ещё раз"
/** A form that was on its way for longer is not sent again by itself. */
const LONG_UPLOAD_MS = 5000

const FILE_LIMITS: FileLimit[] = [
  { path: /^\/api\/chats\/\d+\/(messages|scheduled)$/, mb: "chat", word: "Файл" },
  {
    path: /^\/api\/(me|(groups|channels)\/\d+|bots\/\d+\/avatar|(news|ads)\/image)$/,
    mb: 3,
    word: "Фото",
  },
  { path: /^\/api\/board\/listings\/\d+\/photo$/, mb: 4, word: "Фото" },
  { path: /^\/api\/dating\/photos$/, mb: 6, word: "Фото" },
  { path: /^\/api\/p2p\/(mod\/)?orders\/\d+\/messages$/, mb: 10, word: "Файл" },
]

/** Rounded up: a file just over the limit must not read as if it were within. */
export function formatMb(bytes: number): string {
  const tenths = Math.ceil((bytes * 10) / MB)
  const mb = tenths < 1000 ? tenths / 10 : Math.ceil(bytes / MB)
  return `${String(mb).replace(".", ",")}\u00a0МБ`
}

let limits: FileLimits | null = null

async function getFileLimits(): Promise<FileLimits> {
  if (limits) return limits
  try {
    const reply = await readBody(await apiFetch("/api/config", {}, 0, 8000), null, 8000)
    const { max_file_mb: mb, max_file_mb_premium: premiumMb = mb } = (reply as ConfigReply).limits
    if (mb > 0) limits = { mb, premiumMb }
  } catch {}
  return limits ?? { mb: 25, premiumMb: 500 }
}

/** A GET as the signed-in user, repeated once when the token was out of date. */
async function fetchSigned(path: string): Promise<Response> {
  const token = await requestToken()
  const response = await apiFetch(path, { headers: bearer(token) })
  const next = response.status === 401 ? await tokenAfter(token) : null
  return next ? apiFetch(path, { headers: bearer(next) }) : response
}

async function isPremiumUser(): Promise<boolean> {
  if (getCachedUser()?.premium) return true
  try {
    const { user } = (await readBody(await fetchSigned("/api/me"), null, 20_000)) as Partial<MeReply>
    if (!user) return false
    writeKey("vm_user", JSON.stringify(user))
    return user.premium === true
  } catch {
    return false
  }
}

/** Throws what can be shown as it is when the server would not take a file of that size. */
export async function checkFileSize(path: string, bytes: number): Promise<void> {
  const row = FILE_LIMITS.find((limit) => limit.path.test(path))
  if (!row || !(bytes > 0)) return
  const refuse = (mb: number, premiumMb?: number) => {
    const hint = premiumMb === undefined ? "" : ` (с Premium — до ${premiumMb}\u00a0МБ)`
    const text = `${row.word} ${formatMb(bytes)} — можно до ${mb}\u00a0МБ${hint}`
    return new ApiError(text, { status: 413, code: "FILE_TOO_BIG" })
  }
  if (row.mb !== "chat") {
    if (bytes > row.mb * MB) throw refuse(row.mb)
    return
  }
  const { mb, premiumMb } = await getFileLimits()
  if (bytes <= mb * MB) return
  if (!(await isPremiumUser())) throw refuse(mb, premiumMb)
  if (bytes > premiumMb * MB) throw refuse(premiumMb)
}

export const uploadCancelled = () =>
  new ApiError("Отправка отменена", { status: 499, code: "CANCELLED", cancelled: true })

/**
 * Gives a request up that gets no answer. Only for what can be repeated without harm. `goOn`: there is progress, the
 * time begins anew.
 */
export async function withLimit<T>(
  ms: number,
  signal: AbortSignal | undefined,
  request: (signal: AbortSignal, goOn: () => void) => Promise<T>,
): Promise<T> {
  if (signal?.aborted) throw uploadCancelled()
  const stop = new AbortController()
  const abort = () => stop.abort()
  let timer = setTimeout(abort, ms)
  const goOn = () => {
    clearTimeout(timer)
    timer = setTimeout(abort, ms)
  }
  signal?.addEventListener("abort", abort)
  try {
    return await request(stop.signal, goOn)
  } catch (error) {
    if (signal?.aborted) throw uploadCancelled()
    if (!stop.signal.aborted) throw error
    // Looks for a server that answers: the next try must not meet the same silence.
    void reprobeBases()
    throw new ApiError(NO_ANSWER)
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener("abort", abort)
  }
}

/** Sends with progress (0 to 1) and without a time limit. Resolves with any answer, whatever its status. */
export async function xhrUpload(
  path: string,
  { method, headers = {}, body, signal }: UploadRequest,
  onProgress: (done: number) => void,
  attempt = 0,
): Promise<UploadResponse> {
  if (attempt === 0) await baseReady
  if (signal?.aborted) throw uploadCancelled()

  const base = getBase()
  const xhr = new XMLHttpRequest()
  const abort = () => xhr.abort()
  const started = performance.now()
  try {
    xhr.open(method, base + path)
    for (const [name, value] of Object.entries(headers)) xhr.setRequestHeader(name, value)
    xhr.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable && total > 0) onProgress(Math.min(1, loaded / total))
    }
    signal?.addEventListener("abort", abort)
    const outcome = await new Promise<string>((resolve) => {
      xhr.onload = () => resolve("load")
      xhr.onabort = () => resolve("abort")
      xhr.onerror = () => resolve("error")
      xhr.send(body)
    })
    if (outcome === "load") {
      const { status, responseText } = xhr
      return { status, ok: status >= 200 && status < 300, json: () => parseBody(responseText) }
    }
    if (outcome === "abort") throw uploadCancelled()
  } finally {
    signal?.removeEventListener("abort", abort)
  }
  if (performance.now() - started > LONG_UPLOAD_MS) throw new ApiError(UPLOAD_BROKEN)
  if (attempt === 0 && apiBases.length > 1) void reprobeBases()
  if (attempt < apiBases.length - 1 && rotateBase(base) !== null) {
    return xhrUpload(path, { method, headers, body, signal }, onProgress, attempt + 1)
  }
  throw new ApiError(NO_CONNECTION)
}

/** A file that only the signed-in user may read. */
export async function apiBlob(path: string): Promise<Blob> {
  const response = await fetchSigned(path)
  if (!response.ok) throw refusal(response.status, await readBody(response, null, 20_000))
  return new Blob(await readParts(response, null, 20_000), { type: response.headers.get("Content-Type") ?? "" })
}
