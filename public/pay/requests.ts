import type { ApiErrorBody } from "../../contract/common.ts"
import { device, publicId, recall, remember } from "./memory.ts"

/** The service has answered, and the answer is no. Any other error: nobody knows what has become of the request. */
export class Refusal extends Error {}

const BASE = `/api/pay/o/${encodeURIComponent(publicId)}`
const OFFLINE = "Нет связи. Проверьте интернет."
const TIMEOUT_MS = 20_000
/** The slowest line on which a file still arrives. */
const BYTES_PER_MS = 10

async function ask(path: string, init: RequestInit = {}, size = 0): Promise<Response> {
  const end = new AbortController()
  setTimeout(() => end.abort(), TIMEOUT_MS + size / BYTES_PER_MS)
  const headers = { "x-device": device, ...init.headers }
  try {
    return await fetch(BASE + path, { cache: "no-store", ...init, headers, signal: end.signal })
  } catch {
    throw new Error(OFFLINE)
  }
}

async function read<T>(response: Response): Promise<T> {
  const answer = await response.json().catch(() => null)
  if (response.ok && answer) return answer as T
  const { status } = response
  const text = (answer as ApiErrorBody | null)?.error || (response.ok ? OFFLINE : `Ошибка ${status}`)
  // A gateway doesn't know what the service has done, "too often" (429) tells nothing of the try before, and a page in
  // place of the service's JSON comes from somebody in between. Only of a file that is too big others may tell too.
  const isRefused = status === 413 || (answer !== null && status >= 400 && status < 500 && status !== 429)
  throw isRefused ? new Refusal(text) : new Error(text)
}

export const get = async <T>(path: string): Promise<T> => read<T>(await ask(path))

export async function getFile(id: number): Promise<Blob> {
  const response = await ask(`/files/${id}`, {}, 10 * 1024 * 1024)
  if (!response.ok) throw new Error("Файл недоступен")
  return response.blob()
}

interface Sent {
  body: object
  key: string
}

/**
 * By path, what has got no answer yet. The browser itself repeats a POST when a connection drops, and so do people: with
 * the same key it is done once, and the answer with the code for other devices comes again.
 */
const unanswered: Record<string, Sent | undefined> = {}

/** Over a reload too: these are asked again by themselves. */
const LASTING = ["/accept", "/paid"]
for (const path of LASTING) unanswered[path] = JSON.parse(recall(path) ?? "null") ?? undefined

function keep(path: string, sent?: Sent) {
  unanswered[path] = sent
  if (LASTING.includes(path)) remember(path, sent ? JSON.stringify(sent) : null)
}

export const waitsForAnswer = (path: string): Sent | undefined => unanswered[path]

export const forget = (path: string): void => keep(path)

/** The order has moved on: what was asked for before that would get an old answer. The code is still worth asking for. */
export function forgetActions(): void {
  for (const path of Object.keys(unanswered)) if (path !== "/accept") keep(path)
}

export const newKey = () => [...crypto.getRandomValues(new Uint32Array(4))].join("-")

export async function post<T>(path: string, body: object): Promise<T> {
  const known = unanswered[path]
  const isSame = known && JSON.stringify(known.body) === JSON.stringify(body)
  const sent = isSame ? known : { body, key: newKey() }
  keep(path, sent)
  const headers = { "Content-Type": "application/json", "Idempotency-Key": sent.key }
  try {
    const answer = await read<T>(await ask(path, { method: "POST", headers, body: JSON.stringify(body) }))
    forget(path)
    return answer
  } catch (error) {
    if (error instanceof Refusal) forget(path)
    throw error
  }
}

export const postForm = async <T>(path: string, form: FormData, key: string, size: number): Promise<T> =>
  read<T>(await ask(path, { method: "POST", headers: { "Idempotency-Key": key }, body: form }, size))
