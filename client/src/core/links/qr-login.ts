import { APP_SCHEME } from "../base/config.ts"

/** What a computer that wants to sign in shows: the code of its request and its one-time key, base64url. */
export interface QrLogin {
  code: string
  pub: string
}

/** The alphabet has none of the letters and digits that people confuse when they read a code aloud. */
export const QR_CODE_RE = /^[A-HJKMNP-Z2-9]{8}$/

/** "ABCD-EFGH" */
export const fmtLoginCode = (code: string) => `${code.slice(0, 4)}-${code.slice(4)}`

/** Whatever host the link names: the computer may use a mirror that this device doesn't know. */
export function parseQrLogin(link: string): QrLogin | null {
  if (!URL.canParse(link)) return null
  const url = new URL(link)
  const params = url.protocol === `${APP_SCHEME}:` ? url.searchParams : new URLSearchParams(url.hash.slice(1))
  const code = (params.get("c") ?? "").toUpperCase()
  const pub = params.get("k") ?? ""
  return QR_CODE_RE.test(code) && /^[\w-]{43}$/.test(pub) ? { code, pub } : null
}
