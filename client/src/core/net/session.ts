import type { SessionReply } from "@contract/auth.ts"
import type { User } from "@contract/user.ts"
import { randomBytes } from "@noble/hashes/utils.js"
import { base64, base64url } from "../base/crypto.ts"
import { isDesktop, isNative } from "../base/platform.ts"
import { dropKeys, readJson, readKey, writeKey } from "../base/storage.ts"

/** Any field may be missing; one without an access token takes this tab's away. */
type SessionTokens = Partial<SessionReply>

const listeners = new Set<(held: boolean) => void>()

/** What the access token says of itself; nothing when it can't be read. */
export function tokenClaims(token: string | null): { sub?: string | number; exp?: number } {
  try {
    const claims = new TextDecoder().decode(base64.dec(base64url.toStd(token?.split(".")[1] ?? "")))
    return (JSON.parse(claims) as object | null) ?? {}
  } catch {
    return {}
  }
}

/** The account a session belongs to, by its user record or else by its token. */
export function accountOf(session: SessionTokens): number | null {
  return session.user?.id ?? (Number(tokenClaims(session.access_token ?? null).sub) || null)
}

// Tabs share the stored session. It may be the next person's while this tab still shows the last one's chats.
let accountId = getCachedUser()?.id ?? null
let sessionId = readKey("vm_sid")
let accessToken = readKey("vm_access", "sessionStorage") || null
if (accountId !== null && (accountOf({ access_token: accessToken ?? "" }) ?? accountId) !== accountId)
  accessToken = null

function tell() {
  for (const listener of [...listeners]) listener(accessToken !== null)
}

const SHARED_KEY = "vm_access_shared"
/**
 * How long tabs share a new access token. A browser may write what they store to the disk only minutes later, and a kill
 * takes them back to the refresh token there: by then the server must not have seen more than its successor.
 */
const SHARED_MS = 5 * 60_000

/** The access token that another tab has got lately, for this one too; null without one. */
export function takeSharedToken(): string | null {
  const { token = "", at = 0 } = readJson<{ token?: string; at?: number }>(SHARED_KEY) ?? {}
  const age = Date.now() - at
  if (!token || token === accessToken || age < 0 || age > SHARED_MS) return null
  if (accountOf({ access_token: token }) !== accountId) return null
  accessToken = token
  sessionId = getSessionId()
  writeKey("vm_access", token, "sessionStorage")
  tell()
  return token
}

export function saveSession(session: SessionTokens): void {
  accessToken = session.access_token || null
  if (session.user) accountId = session.user.id
  if (session.refresh_token) localStorage.setItem("vm_refresh", session.refresh_token)
  if (session.session_id) localStorage.setItem("vm_sid", session.session_id)
  if (session.user) localStorage.setItem("vm_user", JSON.stringify(session.user))
  if (session.refresh_token) {
    sessionId = getSessionId()
    writeKey(SHARED_KEY, accessToken && JSON.stringify({ token: accessToken, at: Date.now() }))
  }
  if (accessToken) sessionStorage.setItem("vm_access", accessToken)
  else sessionStorage.removeItem("vm_access")
  tell()
}

export function clearSession(): void {
  accessToken = null
  accountId = null
  sessionId = null
  sessionStorage.removeItem("vm_access")
  for (const key of ["vm_refresh", SHARED_KEY, "vm_user", "vm_sid", "vm_chats_cache"]) localStorage.removeItem(key)
  dropKeys(/^vm_draft_/)
  tell()
}

export const getAccessToken = () => accessToken
/**
 * Now, for what is deleted for good: no later than the end of the access token, which the server set a few minutes ahead.
 * This device's clock may run ahead by days.
 */
export const certainNow = () => Math.min(Date.now(), (tokenClaims(accessToken).exp ?? 0) * 1000)
export const getRefreshToken = () => readKey("vm_refresh")
export const getSessionId = () => readKey("vm_sid")
export const isSignedIn = () => getRefreshToken() !== null

export function getCachedUser(): User | null {
  return readJson<User>("vm_user")
}

/** The account this tab runs as; null while signed out. */
export const getAccountId = () => accountId

/** Starts this tab anew, as the account that another tab has signed in to. */
export function restartTab(): void {
  accessToken = null
  sessionStorage.removeItem("vm_access")
  location.reload()
}

/**
 * This tab's session is over. One that another tab has begun since stays, with its keys and drafts: then the answer is
 * false, and this tab starts anew with that one.
 */
export function endSession(): boolean {
  const isStored = !isSignedIn() || getSessionId() === sessionId
  if (isStored) clearSession()
  else restartTab()
  return isStored
}

export function onAuthChange(listener: (held: boolean) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

function readTrust(): Record<string, unknown> {
  const trust = readJson<Record<string, unknown>>("vm_trust")
  return trust && typeof trust === "object" && !Array.isArray(trust) ? trust : {}
}

export function getTrustTokens(): string[] {
  return Object.values(readTrust())
    .filter((token) => typeof token === "string")
    .slice(0, 5)
}

export function setTrustToken(userId: number, token: string | null | undefined): void {
  const { [userId]: _, ...others } = readTrust()
  writeKey("vm_trust", JSON.stringify(token ? { ...others, [userId]: token } : others))
}

/** By it the server recognises this installation. Undefined when nothing can be stored. */
export function getInstallId(): string | undefined {
  const stored = readKey("vm_install")
  if (stored && /^[A-Za-z0-9_-]{16,64}$/.test(stored)) return stored
  const fresh = base64url.enc(randomBytes(18))
  return writeKey("vm_install", fresh) ? fresh : undefined
}

function systemOf(agent: string): string {
  if (/android/i.test(agent)) return ["Android", /android (\d+)/i.exec(agent)?.[1]].filter(Boolean).join(" ")
  if (/iPhone|iPad/.test(agent)) {
    return [agent.includes("iPad") ? "iPadOS" : "iOS", /OS (\d+)_/.exec(agent)?.[1]].filter(Boolean).join(" ")
  }
  if (/windows/i.test(agent)) return "Windows"
  if (/mac/i.test(agent)) return "macOS"
  return /linux/i.test(agent) ? "Linux" : "Web"
}

function modelOf(agent: string): string {
  const model = /android/i.test(agent) ? (/;\s*([^;)]+?)(?: Build|\))/.exec(agent)?.[1]?.trim() ?? "") : ""
  // Browsers that hide the model call every phone "K".
  return model === "K" ? "" : model
}

const BROWSERS = {
  "Firefox/": "Firefox",
  "Edg/": "Edge",
  "OPR/": "Opera",
  "YaBrowser/": "Яндекс",
  "Chrome/": "Chrome",
  "Safari/": "Safari",
}

/** How the server's list of devices names this one. */
export function deviceLabel(agent = globalThis.navigator?.userAgent ?? ""): string {
  const browser = Object.entries(BROWSERS).find(([token]) => agent.includes(token))?.[1] ?? "браузер"
  const parts = [systemOf(agent), modelOf(agent), isNative || isDesktop ? "приложение" : browser]
  return parts.filter(Boolean).join(" · ").slice(0, 120)
}

export function saveSiteOrigin(site: string | null | undefined): void {
  if (site && /^https:\/\/[a-z0-9.-]+(:\d+)?$/i.test(site)) writeKey("vm_site", site)
}

export const readSiteOrigin = () => readKey("vm_site") ?? ""
