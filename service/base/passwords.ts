import { randomBytes, type ScryptOptions, scrypt, timingSafeEqual } from "node:crypto"
import { promisify } from "node:util"
import type { LoginRecord } from "./accounts.ts"
import { badInput, Failure } from "./failure.ts"

const derive = promisify<string, string, number, ScryptOptions, Buffer>(scrypt)
// The auth key has gone through the slow derivation on the device already.
const COST = { N: 4096, r: 8, p: 1 }
const AUTH_KEY = /^[A-Za-z0-9+/]{43}=$/

export async function hashPassword(authKey: unknown): Promise<LoginRecord["password"]> {
  if (typeof authKey !== "string" || !AUTH_KEY.test(authKey)) throw badInput("Ключ входа повреждён")
  const salt = randomBytes(16).toString("base64")
  return { salt, hash: (await derive(authKey, salt, 32, COST)).toString("base64") }
}

export async function passwordMatches(login: LoginRecord | undefined, authKey: unknown): Promise<boolean> {
  // An unknown login takes as long as a known one.
  const { salt, hash } = login?.password ?? { salt: "", hash: "" }
  const given = await derive(String(authKey), salt, 32, COST)
  const right = Buffer.from(hash, "base64")
  return given.length === right.length && timingSafeEqual(given, right)
}

/** For operations that need the password again. The client asks for it as long as `auth_key` is missing. */
export async function confirmPassword(login: LoginRecord, authKey: unknown): Promise<void> {
  if (!authKey) throw new Failure(403, "Подтвердите операцию паролем", "PASSWORD_REQUIRED")
  if (!(await passwordMatches(login, authKey))) throw new Failure(403, "Неверный пароль", "PASSWORD_WRONG")
}
