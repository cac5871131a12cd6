import type { ContentfulStatusCode } from "hono/utils/http-status"
import type { ApiErrorBody } from "../../contract/common.ts"

/** Thrown by a route or a socket event: the caller gets its text unchanged. */
export class Failure extends Error {
  constructor(
    readonly status: ContentfulStatusCode,
    message: string,
    readonly code?: string,
    readonly more?: Omit<ApiErrorBody, "error" | "code">,
  ) {
    super(message)
  }

  get body(): ApiErrorBody {
    return { error: this.message, ...(this.code && { code: this.code }), ...this.more }
  }
}

export const notFound = (text = "Не найдено") => new Failure(404, text, "NOT_FOUND")
export const badInput = (text: string) => new Failure(400, text, "BAD_INPUT")
export const forbidden = (text = "Недостаточно прав") => new Failure(403, text, "FORBIDDEN")
