import type { SessionReply } from "@contract/auth.ts"
import type { ApiErrorBody } from "@contract/common.ts"
import { sleep, withLock, withTimeout } from "../base/async.ts"
import { writeKey } from "../base/storage.ts"
import { listen, raise } from "../base/window-events.ts"
import { apiBases, baseReady, getBase, pendingReprobe, reprobeBases, rotateBase } from "./mirrors.ts"
import {
  accountOf,
  clearSession,
  deviceLabel,
  getAccessToken,
  getAccountId,
  getInstallId,
  getRefreshToken,
  isSignedIn,
  restartTab,
  saveSession,
  takeSharedToken,
} from "./session.ts"

export const NO_CONNECTION = "Нет соединения с сервером"
export const NO_ANSWER = "Сервер не отвечает"

type ErrorFields = Pick<Partial<ApiError>, "status" | "code" | "need" | "amount" | "ended" | "cancelled">

/** A failed request, with a message that can be shown as it is. */
export class ApiError extends Error {
  override name = "ApiError"
  /** HTTP status; 0 or none: no answer came, and trying again may help. */
  declare status?: number
  declare code?: string
  /** What is missing, and what the operation costs, in whole units of the currency. */
  declare need?: number
  declare amount?: number
  /** The server repeats how it refused an earlier try. A new request may succeed. */
  declare ended?: boolean
  cancelled = false

  constructor(message: string, fields: ErrorFields = {}) {
    super(message)
    Object.assign(this, fields)
  }
}

/** The error of an answer outside 200 to 299. */
export function refusal(status: number, body: Partial<ApiErrorBody>): ApiError {
  const text = status === 413 ? "Файл слишком большой — сервер его не принял" : `Ошибка ${status}`
  return new ApiError(body.error || text, {
    status,
    ...(body.code && { code: body.code }),
    ...(body.need !== undefined && { need: body.need }),
    ...(body.amount !== undefined && { amount: body.amount }),
    ...(body.ended && { ended: true }),
  })
}

const SLOW_MS = 8000

let isSlow = false
function tellSlow(slow: boolean) {
  if (slow !== isSlow) raise("vm:net-slow", slow)
  isSlow = slow
}

/** Why a request was given up before its answer came. */
type Cut = "late" | "network" | "base"

/** Whether sending it twice does nothing twice. Raw bytes take as long as they take. */
function isRepeatable({ method = "GET", headers, body }: RequestInit): boolean {
  if (method === "GET") return true
  return (!body || typeof body === "string") && new Headers(headers).has("Idempotency-Key")
}

function watch(base: string, limit: number, caller?: AbortSignal | null) {
  const stop = new AbortController()
  // Stays until the answer is read to its end.
  if (caller?.aborted) stop.abort(caller.reason)
  caller?.addEventListener("abort", () => stop.abort(caller.reason), { once: true })
  const cut = (why: Cut) => stop.abort(why)
  const timer = setTimeout(cut, limit, "late")
  const slow = setTimeout(tellSlow, SLOW_MS, true)
  const offs = [
    listen("vm:net-changed", () => cut("network")),
    listen("vm:base-changed", (next) => {
      if (next !== base) cut("base")
    }),
  ]
  return {
    signal: stop.signal,
    release() {
      clearTimeout(timer)
      clearTimeout(slow)
      for (const off of offs) off()
    },
  }
}

/** Sends to the current mirror and, when no answer comes, to the others. Returns the response, whatever its status. */
export async function apiFetch(
  path: string,
  request: RequestInit = {},
  attempt = 0,
  limit = 20_000,
): Promise<Response> {
  if (attempt === 0) await baseReady
  const base = getBase()
  const again = () => apiFetch(path, request, attempt + 1, limit)
  const watched = isRepeatable(request) ? watch(base, limit, request.signal) : null
  try {
    const response = await fetch(base + path, { ...request, signal: watched?.signal ?? request.signal })
    tellSlow(false)
    return response
  } catch (error) {
    if (request.signal?.aborted) {
      // The caller has given it up: nobody waits for an answer that is late.
      tellSlow(false)
      throw error
    }
    const cut = watched?.signal.aborted ? (watched.signal.reason as Cut) : null
    if (cut === "base" && attempt < 2) return again()
    if (attempt === 0 && apiBases.length > 1) void reprobeBases()
    if (cut) {
      if (attempt >= 2) throw new ApiError(NO_ANSWER)
      await pendingReprobe()
      return again()
    }
    if (attempt < apiBases.length - 1 && rotateBase(base) !== null) return again()
    throw new ApiError(NO_CONNECTION)
  } finally {
    watched?.release()
  }
}

/**
 * The bytes of an answer as they come. Throws when it breaks off: half an answer taken for a whole one would look like
 * success. `idleLimit`: milliseconds without a single byte until it is given up.
 */
export async function* partsOf(response: Response, signal?: AbortSignal | null, idleLimit?: number) {
  const reader = response.body?.getReader()
  try {
    for (;;) {
      const part = await (idleLimit && reader ? withTimeout(reader.read(), idleLimit) : reader?.read())
      if (!part || part.done) return
      yield part.value
    }
  } catch (error) {
    void reader?.cancel().catch(() => {})
    if (signal?.aborted) throw error
    throw new ApiError((error as Error).message === "timeout" ? NO_ANSWER : NO_CONNECTION)
  }
}

export async function readParts(...answer: Parameters<typeof partsOf>): Promise<Uint8Array<ArrayBuffer>[]> {
  const parts: Uint8Array<ArrayBuffer>[] = []
  for await (const part of partsOf(...answer)) parts.push(part)
  return parts
}

const LONG_TEXT = 1_000_000

/** Words in place of the service's JSON: something between here and there answers for it, whatever its status. */
export const FOREIGN_PAGE: Record<string, unknown> = {}

/** An empty or unreadable text counts as an empty object. */
export function parseBody(text: string): Record<string, unknown> {
  try {
    return (JSON.parse(text) as Record<string, unknown> | null) ?? {}
  } catch {
    return text.trim() ? FOREIGN_PAGE : {}
  }
}

export async function readBody(...answer: Parameters<typeof partsOf>): Promise<Record<string, unknown>> {
  const decoder = new TextDecoder()
  let text = ""
  for await (const part of partsOf(...answer)) text += decoder.decode(part, { stream: true })
  // To decode and parse a long answer in one go would hold up the page.
  if (text.length > LONG_TEXT) await sleep(0)
  return parseBody(text)
}

async function postRefresh(token: string): Promise<{ status: number; reply: Partial<SessionReply> } | "moved" | null> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), 20_000)
  let moved = false
  const off = listen("vm:base-changed", () => {
    moved = true
    stop.abort()
  })
  try {
    const response = await apiFetch("/api/auth/refresh", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ refresh_token: token, device: deviceLabel(), install: getInstallId() }),
      signal: stop.signal,
    })
    return { status: response.status, reply: await readBody(response) }
  } catch {
    return moved ? "moved" : null
  } finally {
    clearTimeout(timer)
    off()
  }
}

const LOCK = "vm-refresh"
const STORAGE_MS = 300

async function refresh(): Promise<string | null> {
  let atOnce = true
  for (const wait of [0, 1500, 4000]) {
    if (!atOnce) await sleep(wait)
    atOnce = false
    const token = getRefreshToken()
    if (token === null) return null
    const shared = takeSharedToken()
    if (shared) return shared
    const answer = await postRefresh(token)
    if (answer === "moved") {
      atOnce = true
      continue
    }
    if (answer === null) {
      void reprobeBases()
      continue
    }
    const { status, reply } = answer
    const stored = getRefreshToken()
    if (stored !== token && stored !== reply.refresh_token) {
      // Signed out meanwhile, or in again: this answer is about a session that is no longer the stored one.
      atOnce = true
      continue
    }
    if (status === 401 && reply !== FOREIGN_PAGE) {
      clearSession()
      return null
    }
    if (status > 299 || !reply.access_token) continue
    const account = accountOf(reply)
    if (account !== null && getAccountId() !== null && account !== getAccountId()) {
      // Another person has signed in: what this tab still wants to send isn't theirs.
      writeKey("vm_user", reply.user ? JSON.stringify(reply.user) : null)
      restartTab()
      return null
    }
    try {
      saveSession(reply)
    } catch (error) {
      // On a full disk the old refresh token stays, and the server takes it until the new one is used.
      console.warn("[session]", error)
    }
    return reply.access_token
  }
  return null
}

/** Another tab was at it. What it has stored reaches this one a moment after the lock. */
async function refreshAfterOthers(): Promise<string | null> {
  for (const end = performance.now() + STORAGE_MS; performance.now() < end; await sleep(10)) {
    const shared = takeSharedToken()
    if (shared) return shared
  }
  return refresh()
}

async function refreshInTurn(): Promise<string | null> {
  const { locks } = globalThis.navigator ?? {}
  if (!locks) return refresh()
  const first = await locks.request(LOCK, { ifAvailable: true }, async (lock) => lock && { token: await refresh() })
  return first ? first.token : withLock(LOCK, refreshAfterOthers)
}

let refreshing: Promise<string | null> | null = null

/** A fresh access token, or null. One refresh at a time across all tabs, and its token is for all of them. */
export function refreshSession(): Promise<string | null> {
  if (!refreshing && !isSignedIn()) return Promise.resolve(null)
  refreshing ??= refreshInTurn().finally(() => {
    refreshing = null
  })
  return refreshing
}

/** The token that signs a request, after a refresh when this tab holds none yet. */
export async function requestToken(): Promise<string | null> {
  return getAccessToken() ?? (await refreshSession())
}

/** After a 401: another token to try, or null. */
export async function tokenAfter(refused: string | null): Promise<string | null> {
  const held = getAccessToken()
  // Another request may have brought it while this answer was on its way.
  return held && held !== refused ? held : refreshSession()
}

export const bearer = (token: string | null): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {}
