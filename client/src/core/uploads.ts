/**
 * Declares the shapes of uploads and file limits, with functions that do no work yet: the async
 * ones return a promise that rejects with "not built yet", while `formatMb` throws at once.
 * `FILE_LIMITS` is empty, so a search through it finds no limit for any path.
 */
const todo = (): never => {
  throw new Error("not built yet")
}
export interface FileLimits {
  mb: number
  premiumMb: number
}
export interface UploadResponse {
  status: number
  ok: boolean
  json: () => unknown
}
export interface UploadRequest {
  method: string
  headers?: Record<string, string>
  body: XMLHttpRequestBodyInit
  signal?: AbortSignal
}
export interface FileLimit {
  path: RegExp
  /** Megabytes; "chat": the server's limit. */
  mb: number | "chat"
  word: string
}
export const FILE_LIMITS: FileLimit[] = []
export const xhrUpload = async (
  _path: string,
  _request: UploadRequest,
  _onProgress: (done: number) => void,
  _attempt = 0,
): Promise<UploadResponse> => todo()
export const apiBlob = async (_path: string): Promise<Blob> => todo()
export const checkFileSize = async (_path: string, _bytes: number): Promise<void> => todo()
export const getFileLimits = async (): Promise<FileLimits> => todo()
export const isPremiumUser = async (): Promise<boolean> => todo()
export const formatMb = (_bytes: number): string => todo()
