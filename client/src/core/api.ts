import { ApiError, apiFetch, refreshSession } from "./transport.ts"

export { ApiError, apiFetch, refreshSession }

export interface StaffCredentials {
  pin?: string
  reason?: string
}

export interface ApiOptions {
  method?: string
  body?: unknown
  formData?: FormData
  raw?: Uint8Array<ArrayBuffer> | ArrayBuffer | Blob
  auth?: boolean
  retry?: boolean
  signal?: AbortSignal
  /** Milliseconds; only for a GET without a signal. */
  timeout?: number
  /** One money operation keeps one key over failed tries. */
  idemKey?: string
  staff?: StaffCredentials
  /** 0 to 1. */
  onUpload?: (done: number) => void
}

export type PasswordPrompt = (question: { message: string; money: boolean }) => Promise<string | null | undefined>
export type StaffPrompt = (question: {
  code: string
  message: string
  reason: string
  pin?: false
}) => Promise<StaffCredentials | null | undefined>

const todo = (): never => {
  throw new Error("not built yet")
}
export const newIdempotencyKey = (): string => todo()
export const setPasswordPrompt = (_prompt: PasswordPrompt | null): void => todo()
export const setStaffPrompt = (_prompt: StaffPrompt | null): void => todo()
export async function api<T = unknown>(_path: string, _options: ApiOptions = {}): Promise<T> {
  return todo()
}
