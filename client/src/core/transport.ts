export class ApiError extends Error {
  override name = "ApiError"
  /** HTTP status; 0 or none: no answer came, trying again may help. */
  status?: number
  code?: string
  need?: number
  amount?: number
  cancelled = false
}
const todo = (): never => {
  throw new Error("not built yet")
}
export const apiFetch = async (
  _path: string,
  _request: RequestInit = {},
  _attempt = 0,
  _limit = 20_000,
): Promise<Response> => todo()
export const refreshSession = async (): Promise<string | null> => todo()
