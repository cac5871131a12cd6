/*
 * Checks that a change of password loses neither the identity nor the wallet's phrase, against a
 * running test service. Each test gets a new person, signed in and with the key on this device.
 * Answers are altered on their way back, so the service may have acted although the client sees a
 * failure.
 */
import type { ExternalWalletReply, SaltReply } from "@contract/auth.ts"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { decryptJson, derivePasswordKeys, encryptJson, newKeyPair } from "@/core/base/crypto.ts"
import { api } from "@/core/net/api.ts"
import { getBase } from "@/core/net/mirrors.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { clearSession, saveSession } from "@/core/net/session.ts"
import { adoptIdentity } from "@/core/vault/key-store.ts"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { changePassword } from "./change-password.ts"

const NEXT = "Снег в Омске"
const words = ["кот", "дом", "лес"]
let anna: Person
let wrapKey: Uint8Array

beforeEach(async () => {
  anna = await newPerson(getBase())
  saveSession(anna.tokens)
  await adoptIdentity(anna.identity.priv, anna.user.identity_pub!)
  // The key that the current password gives, so that a test can seal a phrase as the client would
  // have done.
  wrapKey = (await derivePasswordKeys(anna.password, anna.salt)).wrapKey
})
afterEach(() => {
  vi.unstubAllGlobals()
  clearSession()
})

const tell = (route: string, body: object) =>
  fetch(`${getBase()}/test/${route}`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify(body),
  })
const givePhrase = () => tell("wallet-phrase", { user_id: anna.user.id, enc_mnemonic: encryptJson(wrapKey, { words }) })

const saltNow = async () => (await api<SaltReply>("/api/me/salt")).salt

/** What the answer to a path becomes on its way. */
function onTheWay(path: string, change: (answer: Promise<Response>) => Promise<Response>) {
  // The `fetch` of this moment is kept and called first: even an answer that is replaced belongs
  // to a request that was really sent.
  const { fetch } = globalThis
  vi.stubGlobal("fetch", (address: string, options?: RequestInit) => {
    const answer = fetch(address, options)
    return new URL(address).pathname === path ? change(answer) : answer
  })
}

test("the wallet's phrase opens with the new password", async () => {
  await givePhrase()
  await changePassword(anna.password, NEXT)
  const { wallet } = await api<ExternalWalletReply>("/api/vlm/ton")
  const { wrapKey: next } = await derivePasswordKeys(NEXT, await saltNow())
  expect(decryptJson(next, wallet!.enc_mnemonic!)).toEqual({ words })
})

test("nothing changes while the wallet can't be read, or when a key is not what it should be", async () => {
  await givePhrase()
  // A 502 and not a 404, which would count as "no wallet" and let the change go on without the
  // phrase.
  onTheWay("/api/vlm/ton", async () => new Response("{}", { status: 502 }))
  await expect(changePassword(anna.password, NEXT)).rejects.toThrow("Не удалось проверить фразу внешнего кошелька")
  vi.unstubAllGlobals()

  await expect(changePassword("не тот", NEXT)).rejects.toThrow("Неверный текущий пароль")
  // Sealed with a key that has nothing to do with the password, the phrase can't be opened and so
  // can't be carried over.
  await tell("wallet-phrase", { user_id: anna.user.id, enc_mnemonic: encryptJson(newKeyPair().priv, { words }) })
  await expect(changePassword(anna.password, NEXT)).rejects.toThrow("не открывается текущим паролем")
  const other = newKeyPair()
  await adoptIdentity(other.priv, btoa(String.fromCharCode(...other.pub)))
  await expect(changePassword(anna.password, NEXT)).rejects.toThrow("Ключ на этом устройстве не совпадает")
  // A change would have stored a new salt, so the old one proves that none of the four attempts
  // got through.
  expect(await saltNow()).toBe(anna.salt)
})

test("a change whose answer was lost is known to be made, now or at the next press", async () => {
  // The answer is awaited before the error, so the service has finished its work by then. The
  // error has no status, like that of a broken connection.
  const lost = async (answer: Promise<Response>) => {
    await answer
    throw new TypeError("lost")
  }
  onTheWay("/api/me/password", lost)
  // The salt can still be read here: it equals the new one, and the change counts as made.
  await changePassword(anna.password, NEXT)
  vi.unstubAllGlobals()

  const once = oneEffect()
  // The passwords are swapped, since the first change has already made `NEXT` the current one.
  // Both presses share `once`, as those of one form do.
  const again = () => changePassword(NEXT, anna.password, { once })
  let isGone = false
  onTheWay("/api/me/password", (answer) => {
    isGone = true
    return lost(answer)
  })
  // The salt is needed once before the change, to derive the old keys, so it gets lost only after
  // the password request.
  onTheWay("/api/me/salt", (answer) => (isGone ? lost(answer) : answer))
  await expect(again()).rejects.toThrow("неизвестно, сменился ли пароль")
  vi.unstubAllGlobals()
  // Prepared anew, this press would fail, because `NEXT` has stopped being the current password.
  // The false comes from the service's own reply: the fallback by salt would have said true.
  expect(await again()).toMatchObject({ others_signed_out: false })
})
