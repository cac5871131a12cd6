import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { type CoreTab, openTab } from "../../../../tests/harness/tab.ts"
import { base64, newKey, newKeyPair } from "../base/crypto.ts"

const tabs: CoreTab[] = []
async function newTab(): Promise<CoreTab> {
  const tab = await openTab()
  tabs.push(tab)
  return tab
}
/** Everything in memory is gone, everything stored is there. */
async function restart(): Promise<CoreTab> {
  for (const tab of tabs.splice(0)) tab.close()
  return newTab()
}
async function signIn(tab: CoreTab): Promise<string> {
  const { priv, pub } = newKeyPair()
  await tab.adoptIdentity(priv, base64.enc(pub))
  return base64.enc(pub)
}
const stored = (tab: CoreTab, ...keys: string[]) => Promise.all(keys.map((key) => tab.idb.get("kv", key)))

beforeEach(async () => {
  localStorage.clear()
  const tab = await newTab()
  for (const store of ["kv", "chatKeys", "media", "messages"] as const) await tab.idb.clear(store)
  await restart()
})
afterEach(() => {
  for (const tab of tabs.splice(0)) tab.close()
})

test("two tabs that start at once share one device key, which outlives a restart", async () => {
  const [first, second] = [await newTab(), await newTab()]
  expect(await Promise.all([first.deviceKeyState(), second.deviceKeyState()])).toEqual(["open", "open"])
  const pub = await signIn(first)
  const priv = base64.enc((await second.loadIdentity())!)

  const next = await restart()
  expect(base64.enc(await next.requireIdentity())).toBe(priv)
  expect(next.myIdentityPub()).toBe(pub)
})

test("an account's keys open with its password only, and change nothing here before they are adopted", async () => {
  const tab = await restart()
  const pub = await signIn(tab)
  const wrapKey = newKey()
  const { priv, record } = tab.createIdentity(wrapKey)
  expect(tab.restoreIdentity(wrapKey, record.enc_identity_priv, record.identity_pub)).toEqual(priv)
  expect(() => tab.restoreIdentity(newKey(), record.enc_identity_priv)).toThrow()
  const foreign = "Ключ идентичности не совпадает"
  expect(() => tab.restoreIdentity(wrapKey, record.enc_identity_priv, pub)).toThrow(foreign)
  await expect(tab.adoptIdentity(priv, pub)).rejects.toThrow(foreign)
  const next = await restart()
  await next.loadIdentity()
  expect(next.myIdentityPub()).toBe(pub)
})

test("behind a PIN the identity waits for the right one", async () => {
  let tab = await restart()
  await signIn(tab)
  const pub = tab.myIdentityPub()
  await tab.setPin("1234")
  expect(tab.myIdentityPub()).toBe(pub)

  tab = await restart()
  expect([await tab.isDeviceLocked(), await tab.isDeviceKeyPinOnly(), await tab.loadIdentity()]).toEqual([
    true,
    true,
    null,
  ])
  let opened = false
  const waiting = Promise.all([tab.requireIdentity(), tab.requireIdentity()]).finally(() => {
    opened = true
  })
  expect(await tab.verifyPin("1235")).toBe("bad")
  expect(opened).toBe(false)
  expect(await tab.verifyPin("1234")).toBe("ok")
  const [identity, same] = await waiting
  expect(same).toBe(identity)
  expect(tab.myIdentityPub()).toBe(pub)

  await tab.disableLock()
  tab = await restart()
  expect(await tab.requireIdentity()).toBeTruthy()
  expect(await stored(tab, "dek_pin", "lock_config")).toEqual([undefined, expect.objectContaining({ enabled: false })])
})

test("a change that breaks off leaves the old PIN in force", async () => {
  let tab = await restart()
  await signIn(tab)
  await tab.setPin("1234")
  const before = await stored(tab, "dek_pin", "dek", "lock_config")
  const unstorable = { disguise: (() => {}) as never }
  for (const change of [
    tab.wrapDeviceKey(newKey(), { keepPlain: true, lock: unstorable }),
    tab.keepPlainDeviceKey({ lock: unstorable }),
    tab.unwrapDeviceKey({ lock: unstorable }),
  ]) {
    await expect(change).rejects.toThrow()
  }
  expect(await stored(tab, "dek_pin", "dek", "lock_config")).toEqual(before)
  tab = await restart()
  expect(await tab.verifyPin("1234")).toBe("ok")
  expect(await tab.loadIdentity()).toBeTruthy()
})

test("a key that doesn't open the stored one destroys nothing", async () => {
  let tab = await restart()
  await signIn(tab)
  const pinKey = newKey()
  await tab.wrapDeviceKey(pinKey)

  tab = await restart()
  const waiting = tab.requireIdentity()
  waiting.catch(() => {})
  await tab.deviceKeyState()
  await expect(tab.wrapDeviceKey(newKey())).rejects.toThrow("Ключи на этом устройстве не открылись")
  await expect(waiting).rejects.toThrow("Ключи на этом устройстве не открылись — войдите заново")
  await tab.wrapDeviceKey(pinKey)
  expect(await tab.loadIdentity()).toBeTruthy()
})

test("signing in on a locked device gives up the old lock, not the new keys", async () => {
  let tab = await restart()
  await signIn(tab)
  await tab.wrapDeviceKey(newKey())
  tab = await restart()
  const pub = await signIn(tab)
  tab = await restart()
  await tab.loadIdentity()
  expect(tab.myIdentityPub()).toBe(pub)
})

test("a tab that remembers the key of a wiped account doesn't seal the next one's with it", async () => {
  const stale = await newTab()
  await signIn(stale)
  const tab = await newTab()
  await tab.wipeAccountData()
  const pub = await signIn(tab)
  await stale.setPin("1234")
  await stale.saveChatKey(5, newKey())

  const next = await restart()
  expect(await next.verifyPin("1234")).toBe("ok")
  await next.loadIdentity()
  expect(next.myIdentityPub()).toBe(pub)
  expect(await next.localChatKey({ id: 5, type: "direct", name: "" })).toBeTruthy()
})

test("keys that older versions stored in the clear are sealed", async () => {
  let tab = await restart()
  const { priv, pub } = newKeyPair()
  const [first, second] = [newKey(), newKey()]
  await tab.idb.set("kv", "identity_priv", priv)
  await tab.idb.set("chatKeys", 1, first)
  await tab.idb.set("chatKeys", 2, {
    ring: [
      [2, second],
      [1, first],
    ],
  })
  await tab.loadIdentity()
  expect(tab.myIdentityPub()).toBe(base64.enc(pub))
  const sealed = expect.any(String)
  await expect.poll(() => stored(tab, "identity_priv", "identity_sealed")).toEqual([undefined, sealed])
  await expect
    .poll(() => Promise.all([1, 2].map((id) => tab.idb.get("chatKeys", id))))
    .toEqual([{ s: sealed }, { s: sealed }])

  tab = await restart()
  const key = await tab.localChatKey({ id: 2, type: "group", name: "" })
  expect([key!.version, key!.ring.map(base64.enc)]).toEqual([2, [second, first].map(base64.enc)])
  expect(tab.myIdentityPub()).toBe(base64.enc(pub))
})

test("signing out clears the account but its media", async () => {
  const tab = await restart()
  await signIn(tab)
  await tab.setPin("1234")
  for (const [store, key] of [
    ["kv", "outbox:7"],
    ["kv", "media_vaults"],
    ["messages", 7],
    ["media", 7],
  ] as const) {
    await tab.idb.set(store, key, [])
  }
  await tab.saveChatKey(7, newKey())
  const texts = [
    "vm_draft_7",
    "vm_paid_7",
    "vm_rx_7",
    "vm_translate_ok",
    "vm_v2t_ok",
    "vm_media_keep_days",
    "vm_install",
  ]
  const left = () => texts.filter((key) => localStorage.getItem(key))
  for (const key of texts) localStorage.setItem(key, "x")

  expect(await tab.wipeAccountData()).toMatchObject({ enabled: false, autoLockSec: 60 })
  expect([await tab.idb.keys("kv"), await tab.idb.keys("chatKeys"), await tab.idb.keys("messages")]).toEqual([
    ["lock_config", "media_vaults"],
    [],
    [],
  ])
  expect([await tab.idb.keys("media"), left()]).toEqual([[7], ["vm_install"]])
  expect([tab.heldIdentity(), await tab.localChatKey({ id: 7, type: "direct", name: "" })]).toEqual([null, null])
})

test("a tab that is left in the middle of a change keeps nobody out, and makes it when it comes back", async () => {
  const [left, next] = [await newTab(), await newTab()]
  const turn = (type: string) => {
    const event = new PageTransitionEvent(type, { persisted: true })
    left.frame.contentWindow!.dispatchEvent(event)
  }
  let isLeft = false
  const runs = vi.fn()
  const change = left.transact(["kv"], async (kv) => {
    runs()
    while (!isLeft) await kv.get("step")
    await kv.put((await kv.get("step")) + 1, "step")
  })
  await expect.poll(() => runs).toHaveBeenCalled()
  const begun = next.idb.set("kv", "step", 1)
  turn("pagehide")
  isLeft = true
  await begun
  turn("pageshow")
  await change
  expect(await next.idb.get("kv", "step")).toBe(2)
})

test("deleting everything also frees what another open tab holds", async () => {
  const tab = await newTab()
  const other = await newTab()
  await signIn(other)
  await other.idb.set("messages", 1, ["a secret"])
  localStorage.setItem("vm_refresh", "x")
  const reloaded = new Promise((resolve) => other.frame.addEventListener("load", resolve, { once: true }))

  await tab.wipeLocalData()
  expect(localStorage.getItem("vm_refresh")).toBeNull()
  await expect(tab.idb.set("messages", 1, ["written late"])).rejects.toThrow()
  await expect(other.idb.set("messages", 1, ["written late"])).rejects.toThrow()
  await reloaded
  const next = await restart()
  for (const store of ["kv", "chatKeys", "media", "messages"] as const) expect(await next.idb.keys(store)).toEqual([])
})
