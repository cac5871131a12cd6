/*
 * Tests the memory of peers' public keys, where the arguments are the account, the peer and the
 * key. The first check of a key records it, so the order of calls within each test matters, while
 * the storage is emptied before each test.
 */
import { beforeEach, expect, test } from "vitest"
import { saveLockConfig } from "./lock-config.ts"
import { acceptPeerKey, checkPeerKey, isPeerKeyVerified, loadKnownKeys, markPeerKeyVerified } from "./peer-keys.ts"

beforeEach(async () => {
  localStorage.clear()
  await saveLockConfig({ noTrace: false })
})

test("a changed key warns until it is accepted, and loses its mark", () => {
  expect(checkPeerKey(1, 2, null)).toEqual({ state: "none" })
  expect(checkPeerKey(1, 2, "a")).toEqual({ state: "new" })
  expect(checkPeerKey(1, 2, "a")).toEqual({ state: "same", verified: false })
  markPeerKeyVerified(1, 2, "a", true)
  // Checked twice because a warning must not store "b" by itself: the second answer would then be
  // "same".
  for (let i = 0; i < 2; i++) expect(checkPeerKey(1, 2, "b")).toEqual({ state: "changed", wasVerified: true })
  expect([isPeerKeyVerified(1, 2, "a"), isPeerKeyVerified(1, 2, "b")]).toEqual([true, false])
  acceptPeerKey(1, 2, "b")
  expect(checkPeerKey(1, 2, "b")).toEqual({ state: "same", verified: false })
  // Another account of this device knows nobody yet.
  expect(checkPeerKey(5, 2, "b")).toEqual({ state: "new" })
})

test("a mark that is taken back keeps the day on which the key was first seen", () => {
  checkPeerKey(1, 2, "a")
  // Read before the marks change, so that the comparison below would reveal a renewed time.
  const { at } = loadKnownKeys(1)[2]!
  markPeerKeyVerified(1, 2, "a", true)
  markPeerKeyVerified(1, 2, "a", false)
  expect(loadKnownKeys(1)).toEqual({ 2: { pub: "a", at } })
})

test("no-trace mode keeps the keys off the disk", async () => {
  checkPeerKey(1, 2, "a")
  await saveLockConfig({ noTrace: true })
  expect(checkPeerKey(1, 2, "a")).toEqual({ state: "new" })
  expect(checkPeerKey(1, 3, "c")).toEqual({ state: "new" })
  await saveLockConfig({ noTrace: false })
  // Peer 3, first seen in no-trace mode, left no entry, while peer 2's earlier one outlasts the
  // switch.
  expect(Object.keys(loadKnownKeys(1))).toEqual(["2"])
})
