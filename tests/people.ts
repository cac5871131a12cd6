import {
  base64,
  derivePasswordKeys,
  encryptToBase64,
  type KeyPair,
  newKeyPair,
  newSalt,
} from "../client/src/core/crypto.ts"
import type { AuthReply, Me } from "../contract/auth.ts"

export interface Person {
  login: string
  password: string
  salt: string
  tokens: AuthReply
  user: Me
  identity: KeyPair
}

let count = 0

/** Registers a person at the service, as the registration form would. Runs in Node and in the browser. */
export async function newPerson(base: string, options: { name?: string; login?: string } = {}): Promise<Person> {
  const unique = `${(++count).toString(36)}${Math.random().toString(36).slice(2, 9)}`
  const login = options.login ?? `in_${unique}`
  const username = `u_${unique}`
  const password = `Пароль ${unique}`
  const salt = newSalt()
  const { authKey, wrapKey } = await derivePasswordKeys(password, salt)
  const identity = newKeyPair()
  const response = await fetch(`${base}/api/auth/register`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({
      login,
      username,
      display_name: options.name ?? username,
      salt,
      auth_key: authKey,
      identity_pub: base64.enc(identity.pub),
      enc_identity_priv: encryptToBase64(wrapKey, identity.priv),
      device: "Тест",
      email: `${username}@example.com`,
      captcha: "test",
    }),
  })
  if (!response.ok) throw new Error(`registration answered ${response.status}: ${await response.text()}`)
  const tokens = (await response.json()) as AuthReply
  return { login, password, salt, tokens, user: tokens.user, identity }
}
