/** A time of the server: "YYYY-MM-DD HH:MM:SS" in UTC, where nothing else is told. */
export type ServerTime = string

/** Standard base64 of a sealed blob: nonce, ciphertext and tag. */
export type Sealed = string

/** The body of every failed request. */
export interface ApiErrorBody {
  /** Russian, shown to the user unchanged. */
  error: string
  code?: string
  /** What the operation costs and what is there, in whole units of the currency; with code "NEED_VLM". */
  need?: number
  amount?: number
  /** False when a staff action asks for a reason but no PIN. */
  pin?: boolean
}
