import { base64, encryptToBase64, type KeyPair, newKeyPair } from "../../client/src/core/base/crypto.ts"
import type { AuthReply, RegisterRequest } from "../../contract/auth.ts"
import type { User } from "../../contract/user.ts"

export interface Person {
  login: string
  password: string
  salt: string
  /** What the password becomes for the service. */
  authKey: string
  tokens: AuthReply
  user: User
  identity: KeyPair
}

// Everybody has the same password, with what `derivePasswordKeys` makes of it: that takes a busy machine seconds.
const PASSWORD = "Дождь в Туле"
const SALT = "LDTdy/27HD507lNaPVTF4w=="
const AUTH_KEY = "C7KXLxs4Fii6rESrTdDLIRtw9vpo5nR+EfO6o8kXFR4="
const WRAP_KEY = "38Mp3Hc5D0V22NnoKKkdu3Jt0qfwxv3f3O6hLaILqow="

let count = 0

async function post<T>(url: string, body?: unknown, token = ""): Promise<T> {
  const headers = { "Content-Type": "application/json", ...(token && { Authorization: `Bearer ${token}` }) }
  const response = await fetch(url, { method: "POST", headers, body: JSON.stringify(body) })
  if (!response.ok) throw new Error(`${url} answered ${response.status}: ${await response.text()}`)
  return (await response.json()) as T
}

/** Registers somebody who knows the app, as the registration form would. Runs in Node and in the browser. */
export async function newPerson(base: string, options: { name?: string; login?: string } = {}): Promise<Person> {
  const unique = `${(++count).toString(36)}${Math.random().toString(36).slice(2, 9)}`
  const login = options.login ?? `in_${unique}`
  const username = `u_${unique}`
  const identity = newKeyPair()
  const { token: captcha } = await post<{ token: string }>(`${base}/api/captcha`)
  const request: RegisterRequest = {
    login,
    username,
    display_name: options.name ?? username,
    salt: SALT,
    auth_key: AUTH_KEY,
    identity_pub: base64.enc(identity.pub),
    enc_identity_priv: encryptToBase64(base64.dec(WRAP_KEY), identity.priv),
    device: "Тест",
    email: `${username}@example.com`,
    captcha,
  }
  const tokens = await post<AuthReply>(`${base}/api/auth/register`, request)
  await post(`${base}/api/me/tour-seen`, undefined, tokens.access_token)
  return { login, password: PASSWORD, salt: SALT, authKey: AUTH_KEY, tokens, user: tokens.user, identity }
}
