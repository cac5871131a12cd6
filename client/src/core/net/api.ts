import type { SaltReply } from "@contract/auth.ts"
import type { ApiErrorBody } from "@contract/common.ts"
import { bytesToHex, randomBytes } from "@noble/hashes/utils.js"
import { derivePasswordKeys } from "../base/crypto.ts"
import { reprobeBases } from "./mirrors.ts"
import { noteServiceTime } from "./service-clock.ts"
import { endSession, getAccessToken, getAccountId, isSignedIn } from "./session.ts"
import {
  ApiError,
  apiFetch,
  bearer,
  FOREIGN_PAGE,
  NO_ANSWER,
  readBody,
  refreshSession,
  refusal,
  requestToken,
  tokenAfter,
} from "./transport.ts"
import { checkFileSize, withLimit, xhrUpload } from "./uploads.ts"

export { ApiError, apiFetch, refreshSession }

interface StaffCredentials {
  pin?: string
  reason?: string
}

export interface ApiOptions {
  /** GET by default. */
  method?: string
  /** Sent as JSON. */
  body?: unknown
  /** Takes precedence over `raw`, and that over `body`. */
  formData?: FormData
  raw?: Uint8Array<ArrayBuffer> | ArrayBuffer | Blob
  /** False: a request without the access token. */
  auth?: boolean
  /** False: no repeat after a 401. */
  retry?: boolean
  signal?: AbortSignal
  /**
   * Milliseconds without an answer until another mirror is tried, 20,000 by default. A form is given up after so long
   * without progress, by default a minute. Raw bytes have no limit.
   */
  timeout?: number
  /** See `oneEffect`. */
  idemKey?: string
  staff?: StaffCredentials
  /** Progress of a form, 0 to 1. */
  onUpload?: (done: number) => void
}

/** Returns the password, or null when the person declines. `text`: the server's reason, maybe empty. */
type PasswordPrompt = (text: string, options: { money: boolean }) => Promise<string | null | undefined>

type StaffPrompt = (question: {
  code: string
  message: string
  /** The reason that was given before. */
  reason: string
  /** False when only a reason is asked for. */
  pin?: false
}) => Promise<StaffCredentials | null | undefined>

const FORM_SILENCE_MS = 60_000
const MONEY_PATHS = ["/api/vlm/", "/api/bots/", "/api/p2p/"]
const STAFF_CODES = ["STAFF_REASON", "STAFF_PIN_WRONG", "STAFF_PIN_NOT_SET"]

let passwordPrompt: PasswordPrompt | null = null
let staffPrompt: StaffPrompt | null = null

export function setPasswordPrompt(prompt: PasswordPrompt | null): void {
  passwordPrompt = prompt
}

/** For a tool of the staff. No screen here asks for their PIN and reason: what needs them is refused. */
export function setStaffPrompt(prompt: StaffPrompt | null): void {
  staffPrompt = prompt
}

/** The server answers a repeat with the same key from its memory, so nothing is done or paid twice. */
export function newIdempotencyKey(): string {
  // Browsers offer it only on secure origins.
  return globalThis.crypto.randomUUID?.() ?? bytesToHex(randomBytes(16))
}

/** Names one message over all tries to send it: the server takes it once. */
export const newSendId = () => Math.random().toString(36).slice(2) + Date.now().toString(36)

function largestFile(form: FormData): number {
  return Math.max(0, ...[...form.values()].map((value) => (typeof value === "string" ? 0 : value.size)))
}

function contentOf({ formData, raw, body }: ApiOptions): { type?: string; content?: BodyInit } {
  if (formData) return { content: formData }
  if (raw) return { type: "application/octet-stream", content: raw }
  return body === undefined ? {} : { type: "application/json", content: JSON.stringify(body) }
}

async function send(path: string, headers: Record<string, string>, content: BodyInit | undefined, options: ApiOptions) {
  const { method = "GET", formData, raw, signal, timeout, onUpload } = options
  if (formData) {
    const { status, ok, json } = await withLimit(timeout ?? FORM_SILENCE_MS, signal, (limit, goOn) =>
      xhrUpload(path, { method, headers, body: formData, signal: limit }, (done) => {
        goOn()
        onUpload?.(done)
      }),
    )
    return { status, ok, reply: json() }
  }
  const asked = Date.now()
  const response = await apiFetch(path, { method, headers, body: content, signal }, 0, timeout)
  noteServiceTime(response.headers.get("Date"), asked)
  const reply = await readBody(response, signal, raw ? undefined : (timeout ?? 20_000))
  return { status: response.status, ok: response.ok, reply }
}

/** The request function of the client: returns the parsed body or throws an `ApiError` whose message can be shown. */
export async function api<T = unknown>(path: string, options: ApiOptions = {}): Promise<T> {
  const { method = "GET", body, formData, auth = true, retry = true, signal, timeout, staff } = options
  if (formData && retry) await checkFileSize(path, largestFile(formData))

  const { type, content } = contentOf(options)
  const idemKey = method === "GET" ? undefined : (options.idemKey ?? newIdempotencyKey())
  const token = auth ? await requestToken() : null
  const account = getAccountId()
  const headers = {
    ...(staff && {
      "X-Staff-Pin": encodeURIComponent(staff.pin ?? ""),
      "X-Staff-Reason": encodeURIComponent(staff.reason ?? ""),
    }),
    ...bearer(token),
    ...(idemKey && { "Idempotency-Key": idemKey }),
    ...(type && { "Content-Type": type }),
  }
  const { status, ok, reply } = await send(path, headers, content, options)
  // A page that isn't the service's answers: a captive portal, or a proxy. Only of a file that is too big (413) and of
  // a service that is down (5xx) does such a page tell the truth.
  if (reply === FOREIGN_PAGE && status < 500 && status !== 413) {
    // Taken for success, it would cost what the person has just made; taken for a refusal, nobody would try again.
    void reprobeBases()
    throw new ApiError(NO_ANSWER)
  }
  if (ok) return reply as T

  // Whoever has signed in since must not say again what the person before wanted to say.
  if (status === 401 && auth && retry && account === getAccountId()) {
    if (await tokenAfter(token)) return api<T>(path, { ...options, retry: false, idemKey })
    if (isSignedIn()) throw new ApiError("Нет связи с сервером — попробуйте ещё раз", { status: 0, code: "OFFLINE" })
  }
  const { error = "", code = "", pin } = reply as Partial<ApiErrorBody>
  // Without a refresh token nothing would ever be taken again: another tab has signed out, or the browser emptied its storage.
  const isOver = code === "SESSION_TERMINATED" || (token !== null && !isSignedIn())
  if (status === 401 && isOver && token === getAccessToken()) endSession()

  // Under the old key the server remembers a request without the password. A fresh one would pay twice, should the answer
  // be lost and the person press again.
  const nextKey = idemKey && `${idemKey}-confirmed`
  const fields = body !== null && typeof body === "object" && !Array.isArray(body) ? body : null
  if (status === 403 && code === "PASSWORD_REQUIRED" && passwordPrompt && fields && !("auth_key" in fields)) {
    const password = await passwordPrompt(error, { money: MONEY_PATHS.some((start) => path.startsWith(start)) })
    if (!password) {
      throw new ApiError("Операция отменена: без пароля её нельзя выполнить", { status, code: "PASSWORD_CANCELLED" })
    }
    const auth_key = await authKeyFor(password)
    return api<T>(path, { method, auth, retry, signal, timeout, body: { ...fields, auth_key }, idemKey: nextKey })
  }

  if (status === 403 && STAFF_CODES.includes(code) && staffPrompt) {
    const question = { code, message: error, reason: staff?.reason ?? "", ...(pin === false && { pin }) }
    const answer = await staffPrompt(question)
    if (!answer) {
      const text = "Действие отменено: без причины и PIN его нельзя выполнить"
      throw new ApiError(text, { status, code: "STAFF_CANCELLED" })
    }
    return api<T>(path, { ...options, idemKey: nextKey, staff: answer })
  }
  throw refusal(status, reply)
}

/** What the server knows the signed-in person's password by. */
export async function authKeyFor(password: string): Promise<string> {
  const { salt } = await api<SaltReply>("/api/me/salt")
  return (await derivePasswordKeys(password, salt)).authKey
}
