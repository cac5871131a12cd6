// What this browser remembers of an order. In a shop's frame there may be no storage at all, only a cookie of its own for
// each shop; and in a sandbox not even that: then it lasts as long as the page.

const segments = location.pathname.split("/").filter(Boolean)
export const publicId = decodeURIComponent(segments.at(-1) ?? "")

const MONTH = 30 * 24 * 3600
const nameOf = (key: string) => `vm_pay_${key}_${publicId}`

export function recall(key: string): string | null {
  const name = nameOf(key)
  try {
    const stored = localStorage.getItem(name)
    if (stored) return stored
  } catch {}
  try {
    const start = `${encodeURIComponent(name)}=`
    const cookie = document.cookie.split("; ").find((pair) => pair.startsWith(start))
    return cookie ? decodeURIComponent(cookie.slice(start.length)) : null
  } catch {
    return null
  }
}

/** Null forgets it. */
export function remember(key: string, value: string | null): void {
  const name = nameOf(key)
  try {
    if (value === null) localStorage.removeItem(name)
    else localStorage.setItem(name, value)
  } catch {}
  try {
    const age = value === null ? 0 : MONTH
    const fields = `Path=/pay/${segments.at(-1)}; Max-Age=${age}; Secure; SameSite=None; Partitioned`
    // biome-ignore lint/suspicious/noDocumentCookie: not every browser has the other interface
    document.cookie = `${encodeURIComponent(name)}=${encodeURIComponent(value ?? "")}; ${fields}`
  } catch {}
}

function newToken(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(32))
  return [...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("")
}

/** Ties the order to this browser. */
export let device = recall("dev") ?? newToken()

/** For an order that exists: any web page can lead here with any address, and would fill the storage. */
export function keepDevice(): void {
  // Another tab may have been the first.
  device = recall("dev") ?? device
  remember("dev", device)
}
