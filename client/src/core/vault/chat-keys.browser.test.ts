/*
 * Runs the chat key code of a real tab against a test server: sealing, rotating, fetching and
 * storing keys. Each test starts signed in as Anna in a tab that all share, and those needing an
 * empty memory close it and open another. The tests tell apart the current version, which seals,
 * and the ring, which holds each key that may still open something.
 */
import type { Chat, ChatReply, ChatsReply } from "@contract/chat.ts"
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest"
import { newPerson, type Person } from "../../../../tests/harness/people.ts"
import { type CoreTab, openTab, signIn, signOut } from "../../../../tests/harness/tab.ts"
import { base64, newKey, sealFor } from "../base/crypto.ts"

const base = import.meta.env.VITE_API_BASES.split(",")[0]
let anna: Person
let boris: Person
let tab: CoreTab

beforeAll(async () => {
  tab = await openTab()
  anna = await newPerson(base)
  boris = await newPerson(base)
})
afterAll(() => tab.close())
beforeEach(async () => {
  // The tab outlives a test, which may have left someone else signed in.
  await signOut(tab)
  await signIn(tab, anna)
})

/**
 * The key is made here and reaches the server only sealed to each member, Anna included. It must
 * be saved locally as well, under the id the server has just given the chat.
 */
async function newGroup(...others: Person[]): Promise<{ chat: Chat; key: Uint8Array }> {
  const key = tab.newChatKey()
  const members = [anna, ...others].map((person) => person.user)
  const keys = tab.sealKeyToMembers(key, members)
  const body = { name: "Группа", member_ids: others.map((person) => person.user.id), keys }
  const { chat } = await tab.api<ChatReply>("/api/chats/group", { method: "POST", body })
  await tab.saveChatKey(chat.id, key)
  return { chat, key }
}
/**
 * Keys are compared as base64 strings, in the order of the ring.
 */
const text = (of: Uint8Array[]) => of.map(base64.enc)

test("what one seals the other opens, also after the key was changed", async () => {
  const { chat, key } = await newGroup(boris)
  const old = tab.encryptPayload(key, { t: "text", text: "Привет 👋" })
  // Two calls at once end in one change: both report version 2, not 2 and 3.
  expect(await Promise.all([tab.rekeyGroup(chat), tab.rekeyGroup(chat)])).toEqual([2, 2])
  // This record is from before the change.
  expect(await tab.rekeyGroup(chat)).toBeNull()
  const current = (await tab.localChatKey(chat))!
  const next = tab.encryptPayload(current, { t: "text", text: "Новый ключ" })
  const file = tab.encryptFile(current, new Uint8Array([1, 2, 3]))

  await signOut(tab)
  await signIn(tab, boris)
  // Boris has only what the server hands him, yet his ring must match Anna's, newest first, so
  // that content from before and after the change opens.
  const his = (await tab.fetchChatKey(chat))!
  expect([his.version, his.versions.map(([version]) => version), text(his.ring)]).toEqual([
    2,
    [2, 1],
    text(current.ring),
  ])
  expect([old, next].map((content) => tab.decryptPayload(his, content).text)).toEqual(["Привет 👋", "Новый ключ"])
  expect([...tab.decryptFile(his, file)]).toEqual([1, 2, 3])
  // A wrong key or unreadable content gives a message of type "error" and doesn't throw, so one
  // bad entry can't stop a whole list.
  expect(tab.decryptPayload(newKey(), old)).toEqual({ t: "error", text: "Не удалось расшифровать сообщение" })
  expect(tab.decryptPayload(his, "не base64").t).toBe("error")
})

test("a rotation that the server refuses changes nothing here", async () => {
  const { chat, key } = await newGroup(boris)
  // Boris is missing, as in a record from before he joined.
  expect(await tab.rekeyGroup({ ...chat, members: [anna.user] })).toBeNull()
  expect(text([(await tab.localChatKey(chat))!])).toEqual(text([key]))
  // Without a public key there is nobody to seal to, so both calls fail with a text of their own.
  const keyless = { ...boris.user, identity_pub: null }
  await expect(tab.rekeyGroup({ ...chat, members: [keyless] })).rejects.toThrow("У участника нет ключа шифрования")
  await expect(tab.approveJoinRequest(chat, keyless)).rejects.toThrow("У пользователя нет ключа шифрования")
})

test("a key that the server doesn't list still opens old messages and is given to nobody", async () => {
  const { chat, key } = await newGroup()
  const lost = newKey()
  await tab.saveChatKey(chat.id, lost)
  const fetched = (await tab.fetchChatKey(chat))!
  // The server knows only version 1. The other key joins the ring behind it without a version, and
  // so can open but isn't handed on when the ring is sealed to Boris.
  expect([fetched.version, text(fetched.ring)]).toEqual([1, text([key, lost])])
  expect(tab.sealRingToMembers(fetched, [boris.user]).map((entry) => entry.key_version)).toEqual([1])
  // Fetching again must not drop the unlisted key.
  expect(text((await tab.fetchChatKey(chat))!.ring)).toEqual(text([key, lost]))
})

test("the current key stays current when the server can't be asked or its newest entry doesn't open", async () => {
  const [first, second, third] = [newKey(), newKey(), newKey()]
  const ring = new Map([
    [1, first],
    [2, second],
  ])
  const sealed = (key: Uint8Array) => tab.sealKeyToMembers(key, [anna.user])[0]!.sealed_key
  // No such chat at the server: the request fails.
  const chat = { id: 900_001, type: "group", name: "", members: [anna.user] } as Chat
  const record = (version: number, key: Uint8Array) => ({
    ...chat,
    key: { key_version: version, from_user_id: anna.user.id, sealed_key: sealed(key) },
  })
  // With neither a stored key nor an answer there is nothing to fall back on.
  await expect(tab.fetchChatKey(chat)).rejects.toThrow("Ключ чата недоступен")
  await tab.saveKeyRing(chat.id, ring)
  // An older record doesn't push the current version back from 2 to 1, while the newer one below
  // moves it on to 3.
  expect((await tab.fetchChatKey(record(1, first)))!.version).toBe(2)
  expect((await tab.fetchChatKey(record(3, third)))!.versions.map(([version]) => version)).toEqual([3, 2, 1])

  const real = await newGroup()
  // Posted as version 2 in place of a properly sealed key. Anna's own ring holds a different
  // version 2, and the fetch has to keep it.
  const keys = [{ user_id: anna.user.id, sealed_key: base64.enc(new Uint8Array(72)) }]
  await tab.api(`/api/groups/${real.chat.id}/keys`, { method: "POST", body: { key_version: 2, keys } })
  await tab.saveKeyRing(
    real.chat.id,
    new Map([
      [1, real.key],
      [2, second],
    ]),
  )
  expect((await tab.fetchChatKey(real.chat))!.versions.map(([version]) => version)).toEqual([2, 1])

  // Nobody but the sender can open version 2: the next change gets past it.
  await tab.saveChatKey(real.chat.id, real.key)
  // The record must be fresh: with one from before version 2 the rotation would be refused. As the
  // server has 2 already, the next number is 3.
  const { chats } = await tab.api<ChatsReply>("/api/chats")
  expect(await tab.rekeyGroup(chats.find(({ id }) => id === real.chat.id)!)).toBe(3)
  // A list from before the change.
  const late = await newGroup()
  // The server still lists version 1 alone, but the ring here already has 2, which stays current.
  await tab.saveKeyRing(late.chat.id, new Map([...ring, [1, late.key]]))
  expect((await tab.fetchChatKey(late.chat))!.version).toBe(2)
})

test("in a direct chat only the other side gives a key, and it stays the one that seals", async () => {
  const carol = await newPerson(base)
  const entry = (version: number, from: Person, key: Uint8Array) => ({
    key_version: version,
    from_user_id: from.user.id,
    sealed_key: sealFor(from.identity.priv, anna.user.identity_pub!, key),
  })
  const [key, other] = [newKey(), newKey()]
  // No such chat at the server: what its record brings counts.
  const chat = { id: 900_002, type: "direct", name: "", peer: boris.user } as Chat
  const fetched = (received: ReturnType<typeof entry>) => tab.fetchChatKey({ ...chat, key: received })
  // Carol isn't the peer of this chat, so her public key isn't looked for elsewhere and her entry
  // is refused. Later, with a key already stored, the same kind of entry is simply left out.
  await expect(fetched(entry(1, carol, other))).rejects.toThrow("Не найден открытый ключ отправителя")
  await fetched(entry(1, boris, key))
  expect(text((await fetched(entry(2, carol, other)))!.ring)).toEqual(text([key]))
  // The record showed another public key for a moment.
  const later = (await fetched(entry(2, boris, other)))!
  // Version 2 does come from Boris, but it only joins the ring to open messages; version 1 goes on
  // sealing.
  expect([later.version, text(later.ring)]).toEqual([1, text([key, other])])

  // Called a group, as a device that has just started would hear it.
  tab.close()
  tab = await openTab()
  await signIn(tab, anna)
  const group = { ...chat, type: "group", members: [carol.user], key: entry(3, carol, other) } as Chat
  // Whether these calls fail doesn't matter here, only that Carol's version 3 hasn't replaced the
  // stored version 1 afterwards.
  for (const find of [tab.recordedChatKey, tab.fetchChatKey]) await find(group).catch(() => {})
  expect((await tab.localChatKey(group))!.version).toBe(1)
})

test("a key that arrives behind the lock is stored when the lock opens", async () => {
  const { chat } = await newGroup()
  await tab.setPin("1234")
  // A new tab starts locked, since the PIN has been set and not yet entered.
  tab.close()
  tab = await openTab()
  const key = newKey()
  await tab.saveChatKey(700, key)
  // Nothing may reach the database while the lock is closed; the key waits in memory.
  expect(await tab.idb.get("chatKeys", 700)).toBeUndefined()
  expect(await tab.verifyPin("1234")).toBe("ok")
  // Polled, because the write may finish after `verifyPin` has answered. What is stored is a
  // string under `s`, not the key's bytes.
  await expect.poll(() => tab.idb.get("chatKeys", 700)).toEqual({ s: expect.any(String) })
  tab.close()
  // Another restart empties the memory, so the key read below can only come from the database.
  tab = await openTab()
  await tab.verifyPin("1234")
  expect(text([(await tab.localChatKey({ ...chat, id: 700 }))!])).toEqual(text([key]))
  expect(await tab.localChatKey({ ...chat, id: 701, type: "bot" })).toBeNull()
})
