/*
 * Runs the PIN lock in a real browser tab against a live server. Before each test a tab is opened
 * and a newly made person signed in, so a test may change the lock or delete the account without
 * touching the next one. The tests set PINs, restart the tab to drop what it held in memory, and
 * then compare the unlock result with the stored lock settings. The later ones delete the account,
 * by duress or by password, and look at both sides: the server's answer and what is left in
 * browser storage.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { type CoreTab, openTab, signIn, signOut } from "../../../../tests/harness/tab.ts"
import { base64, newSalt, pinHash, pinScrypt, pinVaultKey } from "../base/crypto.ts"

const base = import.meta.env.VITE_API_BASES.split(",")[0]
let person: Person
let tab: CoreTab

beforeEach(async () => {
  tab = await openTab()
  person = await newPerson(base)
  await signOut(tab)
  await signIn(tab, person)
})
afterEach(() => tab.close())

async function restart() {
  tab.close()
  tab = await openTab()
}
const config = () => tab.getLockConfig()
/**
 * Asks with the test page's own fetch, so it still gets an answer while the tab's fetch is held
 * back.
 */
const accountExists = async () => {
  const headers = { Authorization: `Bearer ${person.tokens.access_token}` }
  return (await fetch(`${base}/api/me`, { headers })).ok
}

test("the PIN itself opens, nothing that is stored does", async () => {
  expect(await config()).toEqual({
    enabled: false,
    biometrics: false,
    autoLockSec: 60,
    duress: false,
    disguise: "none",
    noTrace: false,
  })
  // Without a stored salt no key is derived, so any PIN is "bad" and the unlock time stays 0.
  expect([await tab.verifyPin("1234"), tab.lastUnlockedAt()]).toEqual(["bad", 0])
  await tab.saveLockConfig({ autoLockSec: 0, disguise: "notes" })
  await tab.setPin("012345")
  const set = await config()
  expect(set).toMatchObject({ enabled: true, pinLength: 6, pinHash: null, autoLockSec: 0, disguise: "notes" })
  const wrapped = (await tab.idb.get("kv", "dek_pin")) as string
  // Both stored values are tried as they are and as input to the key derivation: four keys, none
  // of which may open the wrapped device key.
  for (const value of [set.pinCheck!, set.pinSalt!]) {
    for (const key of [base64.dec(value), pinVaultKey(base64.dec(value), set.pinSalt!)]) {
      expect(tab.tryOpen(key, wrapped)).toBeNull()
    }
  }
  await restart()
  expect([await tab.verifyPin("12345"), await tab.verifyPin("012345")]).toEqual(["bad", "ok"])
  expect(tab.lastUnlockedAt()).toBeGreaterThan(0)
})

test("an older lock opens and gives up the hash that would open it without the PIN", async () => {
  const salt = newSalt()
  // Builds the older form by hand: the stored hash is the stretched PIN itself, from which the
  // wrapping key is derived.
  await tab.wrapDeviceKey(pinVaultKey(pinScrypt("123456", salt), salt))
  await tab.saveLockConfig({ enabled: true, pinSalt: salt, pinHash: pinHash("123456", salt) })
  // The first round goes through the old hash and replaces it with a check value; the second has
  // to open with that check value alone.
  for (const _ of [1, 2]) {
    await restart()
    expect([await tab.verifyPin("123457"), await tab.verifyPin("123456")]).toEqual(["bad", "ok"])
    expect(await config()).toMatchObject({ pinHash: null, pinCheck: expect.any(String), pinLength: 6 })
    expect(await tab.loadIdentity()).toBeTruthy()
  }
})

test("a PIN entered while the session starts doesn't sign its owner out", async () => {
  await tab.setPin("1234")
  const salt = (await config()).pinSalt!
  const key = pinVaultKey(pinScrypt("1234", salt), salt)
  await restart()
  // The first callback settles the promise, so a failed or ended start shows up as a value other
  // than "ready".
  const outcome = new Promise((resolve) => {
    tab.runStartUp({
      cached: false,
      takeMe: () => {},
      loadLists: async () => {},
      onReady: () => resolve("ready"),
      onFailed: resolve,
      end: resolve,
    })
  })
  // The start is still running here: the key gets wrapped under it, as a PIN entered at that
  // moment would do.
  await tab.deviceKeyState()
  await tab.wrapDeviceKey(key)
  expect(await outcome).toBe("ready")
})

test("the duress PIN is another one, ends biometrics, and ends with a new PIN", async () => {
  await tab.setPin("1111")
  await tab.keepPlainDeviceKey({ lock: { biometrics: true, credentialId: "native" } })
  // The phone shell's credential is worth nothing in a browser.
  expect([await tab.isDeviceKeyPinOnly(), await tab.unlockWithBiometrics()]).toEqual([false, false])
  // With biometrics on, a new PIN keeps the plain device key beside the wrapped one.
  await tab.setPin("1234")
  expect(await tab.isDeviceKeyPinOnly()).toBe(false)

  // The comparison comes before any write, so a refused duress PIN leaves the settings as they
  // were.
  await expect(tab.setDuressPin("1234")).rejects.toThrow("Тревожный PIN должен отличаться от основного")
  expect((await config()).duress).toBe(false)
  await tab.setDuressPin("4321")
  expect(await config()).toMatchObject({ duress: true, biometrics: false, duressToken: expect.any(String) })
  expect(await tab.isDeviceKeyPinOnly()).toBe(true)
  const results = ["1234", "4321", "1111"].map((pin) => tab.verifyPin(pin))
  expect(await Promise.all(results)).toEqual(["ok", "duress", "bad"])

  // The state after a registration that failed: duress is on, but there is no token.
  await tab.saveLockConfig({ duressToken: null })
  await tab.ensureDuressToken()
  expect((await config()).duressToken).toEqual(expect.any(String))
  await tab.setPin("5555")
  expect(await config()).toMatchObject({ duress: false, duressToken: null })
  expect(await tab.verifyPin("4321")).toBe("bad")
})

test("under duress the device is wiped at once, and a slow server still loses the account", async () => {
  await tab.setPin("1234")
  await tab.setDuressPin("4321")
  await restart()
  // As at a start behind the lock: this tab has no access token yet, and the connection is slow.
  sessionStorage.clear()
  await restart()
  const page = tab.frame.contentWindow as Window & typeof globalThis
  const send = page.fetch.bind(page)
  let connect = () => {}
  const connected = new Promise<void>((resolve) => {
    connect = resolve
  })
  // Holds each request of the tab until connect() is called.
  page.fetch = async (...request) => {
    await connected
    return send(...request)
  }
  // Whoever waits for the server, or for a time, now waits for ever.
  page.setTimeout = (() => 0) as unknown as typeof setTimeout
  localStorage.setItem("vm_marker", "x")
  // Not awaited yet: it ends only after the server has answered, and that is still held back.
  const end = tab.selfDestruct()
  await expect.poll(() => localStorage.getItem("vm_marker"), { timeout: 10_000 }).toBeNull()
  expect(await accountExists()).toBe(true)
  connect()
  await end
  expect(await accountExists()).toBe(false)
  await restart()
  expect(await tab.idb.keys("kv")).toEqual([])
})

test("a duress token that the server doesn't know costs the account all the same", async () => {
  await tab.setPin("1234")
  await tab.setDuressPin("4321")
  const headers = { Authorization: `Bearer ${person.tokens.access_token}` }
  // The device keeps its token while the server forgets it, so the first deletion is refused and a
  // fresh token has to be registered.
  await fetch(`${base}/api/me/duress-token`, { method: "DELETE", headers })
  await tab.selfDestruct()
  expect(await accountExists()).toBe(false)
})

test("a wrong password deletes nothing, the right one all of this account and nothing of others", async () => {
  await tab.idb.clear("media")
  await tab.storeMedia(1, new Blob(["моё"]), "image/jpeg")
  // The same message id under another owner: only the owner part of the key tells the two entries
  // apart.
  await tab.idb.set("media", ["чужой ключ", 1], { bytes: new Uint8Array(1) })
  await expect(tab.deleteAccountWithPassword("чужой")).rejects.toMatchObject({ status: 403 })
  // The server's refusal comes before the first local step, so the session is untouched.
  expect([tab.isSignedIn(), await accountExists()]).toEqual([true, true])
  const [mine, theirs] = [`vm_folders:${person.user.id}`, "vm_folders:1000000"]
  for (const key of [mine, theirs]) localStorage.setItem(key, "[]")
  await tab.deleteAccountWithPassword(person.password)
  expect([tab.isSignedIn(), await accountExists()]).toEqual([false, false])
  expect([mine, theirs].map((key) => localStorage.getItem(key))).toEqual([null, "[]"])
  expect([await tab.idb.keys("media"), await tab.idb.get("kv", "dek")]).toEqual([[["чужой ключ", 1]], undefined])
})
