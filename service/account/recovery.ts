/*
 * Makes recovery codes and hashes them, and lets signed-in people see whether they have one or
 * replace it after confirming their password.
 */
import { randomInt } from "node:crypto"
import type { RecoveryCodeReply, RecoveryCodeStatus } from "../../contract/auth.ts"
import { hashOf } from "../base/accounts.ts"
import { confirmPassword } from "../base/passwords.ts"
import type { Service } from "../base/service.ts"

/**
 * Without I, L, O, 0 and 1, which are easily mistaken for each other when copied by hand.
 */
const ALPHABET = "ABCDEFGHJKMNPQRSTUVWXYZ23456789"

export const randomCode = (length: number) =>
  Array.from({ length }, () => ALPHABET[randomInt(ALPHABET.length)]).join("")

/**
 * Four groups of five, such as ABCDE-FGHJK-MNPQR-STUVW. The hyphens are for reading only, as
 * recoveryHash strips them.
 */
export const newRecoveryCode = () => Array.from({ length: 4 }, () => randomCode(5)).join("-")

/** However the person types the code. */
export const recoveryHash = (code: string) => hashOf(code.toUpperCase().replace(/[^A-Z0-9]/g, ""))

export function recovery({ http, accounts, clock }: Service) {
  http.get("/api/auth/recovery-code", ({ user }): RecoveryCodeStatus => {
    const code = accounts.logins.get(user.id)?.recovery
    return { has_code: code !== undefined, created_at: code?.created_at ?? null }
  })

  http.post("/api/auth/recovery-code", async ({ user, body }): Promise<RecoveryCodeReply> => {
    const login = accounts.logins.get(user.id)!
    await confirmPassword(login, body.auth_key)
    const code = newRecoveryCode()
    // Replaces the earlier code, which stops working. Only the hash is stored, so this reply is
    // the one chance to see the new code.
    login.recovery = { hash: recoveryHash(code), created_at: clock.stamp() }
    accounts.logins.put(login)
    return { recovery_code: code, created_at: login.recovery.created_at }
  })
}
