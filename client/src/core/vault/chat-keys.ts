import type { Chat, ChatKeysReply, ChatReply, ReceivedKey, SealedKeyEntry } from "@contract/chat.ts"
import type { Sealed } from "@contract/common.ts"
import type { User, UserReply } from "@contract/user.ts"
import { runSerial } from "../base/async.ts"
import {
  aeadDecrypt,
  aeadEncrypt,
  type Bytes,
  base64,
  decryptJson,
  encryptJson,
  encryptToBase64,
  newKey,
  pairKey,
  unsealFrom,
} from "../base/crypto.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { type ApiError, api } from "../net/api.ts"
import { getAccountId } from "../net/session.ts"
import {
  type ChatKeyRing,
  chatRings,
  deviceKeyIn,
  deviceKeyState,
  heldIdentity,
  myIdentityPub,
  requireIdentity,
  sameBytes,
  tryOpen,
  whenDeviceKeyOpens,
} from "./key-store.ts"
import { idb, type Store, transact } from "./local-db.ts"

export type { ChatKeyRing } from "./key-store.ts"

/** The current key of a chat, carrying the others. */
export type ChatKey = Bytes & {
  version: number
  /** Every key, highest version first. */
  ring: Uint8Array[]
  /** The versions that may be given to others, highest first. */
  versions: [number, Uint8Array][]
}

type KeyReceiver = Pick<User, "id" | "identity_pub">

interface FetchKeyOptions {
  /** Versions to keep from this device when the server lacks them. */
  versions?: number[]
  /** Milliseconds. */
  timeout?: number
}

type StoredRing = { s: Sealed } | { ring: [number, Uint8Array][] } | Uint8Array

export const newChatKey = newKey

export function toChatKey(ring: ChatKeyRing): ChatKey {
  const all = [...ring].sort(([a], [b]) => b - a)
  const given = all.filter(([version]) => version > 0)
  const versions = given.length ? given : all
  const [version, key] = versions[0]!
  return Object.assign(new Uint8Array(key), { version, ring: all.map(([, each]) => each), versions })
}

const isSealed = (stored: StoredRing): stored is { s: Sealed } => !!stored && "s" in stored

interface SealedRing {
  ring: [number, string][]
  /** The keys of a chat between two. */
  direct?: boolean
}

function openRing(
  stored: StoredRing | undefined,
  deviceKey: Uint8Array | null,
): { ring: ChatKeyRing; direct?: boolean } {
  if (!stored) return { ring: new Map() }
  if (ArrayBuffer.isView(stored)) return { ring: new Map([[1, stored]]) }
  if (!isSealed(stored)) return { ring: new Map(stored.ring) }
  if (!deviceKey) return { ring: new Map() }
  try {
    const { ring, direct } = decryptJson<SealedRing>(deviceKey, stored.s)
    return { ring: new Map(ring.map(([version, key]) => [Number(version), base64.dec(key)])), direct }
  } catch {
    return { ring: new Map() }
  }
}
const readRing = (...from: Parameters<typeof openRing>): ChatKeyRing => openRing(...from).ring

function sealRing(ring: ChatKeyRing, deviceKey: Uint8Array, direct?: boolean): StoredRing {
  const keys = [...ring].map(([version, key]): [number, string] => [version, base64.enc(key)])
  return { s: encryptJson(deviceKey, { ring: keys, direct } satisfies SealedRing) }
}

/**
 * Chats between two, as their keys tell. Called a group for a moment, such a chat would take new keys from anybody whom
 * the server names.
 */
const directChats = new Set<number>()
onAccountWipe(() => directChats.clear())
const asKnown = (chat: Chat): Chat => (directChats.has(chat.id) ? { ...chat, type: "direct" } : chat)

const sameRing = (a: ChatKeyRing, b: ChatKeyRing) =>
  a.size === b.size && [...a].every(([version, key]) => sameBytes(key, b.get(version) ?? new Uint8Array()))

/** What is read with an old key stays readable: keys that the ring lacks go below zero, which is never sent to anyone. */
function keepOld(ring: ChatKeyRing, old: Iterable<Uint8Array>): void {
  for (const key of old) {
    if (![...ring.values()].some((known) => sameBytes(known, key))) ring.set(Math.min(0, ...ring.keys()) - 1, key)
  }
}

/** A direct chat has one key for good. Whatever else the server names opens messages and seals none. */
function directRing(local: ChatKeyRing, opened: ChatKeyRing): ChatKeyRing {
  const key = local.get(1) ?? opened.get(1)
  if (!key) return new Map([...opened, ...local])
  const ring: ChatKeyRing = new Map([[1, key]])
  keepOld(ring, [...local.values(), ...opened.values()])
  return ring
}

const readInOrder = runSerial()
let nextRead: Promise<Map<number, ReturnType<typeof openRing>>> | undefined
let asked: number[] = []

/** What is asked for while a read runs is read together: each row of the chat list needs the key of its chat. */
function readTogether(chatId: number): NonNullable<typeof nextRead> {
  asked.push(chatId)
  nextRead ??= readInOrder(() => {
    const ids = asked
    asked = []
    nextRead = undefined
    const read = async (kv: Store, chatKeys: Store) => {
      const rings = ids.map((id): Promise<StoredRing | undefined> => chatKeys.get(id))
      const deviceKey = await deviceKeyIn(kv)
      return new Map((await Promise.all(rings)).map((ring, i) => [ids[i]!, openRing(ring, deviceKey)]))
    }
    return transact(["kv", "chatKeys"], read, "readonly")
  })
  return nextRead
}

async function localRing(chatId: number): Promise<ChatKeyRing> {
  const held = chatRings.get(chatId)
  if (held) return held
  await deviceKeyState()
  const read = (await readTogether(chatId)).get(chatId)!
  if (read.direct) directChats.add(chatId)
  const ring = chatRings.get(chatId) ?? read.ring
  if (ring.size) chatRings.set(chatId, ring)
  return ring
}

/** Rings that memory holds and the database doesn't: the device key is locked or the disk is full. */
const unsaved = new Map<number, ChatKeyRing>()

async function saveRings(): Promise<void> {
  const rings = [...unsaved]
  const saved = await transact(["kv", "chatKeys"], async (kv, chatKeys) => {
    const deviceKey = await deviceKeyIn(kv)
    if (!deviceKey) return false
    for (const [chatId, ring] of rings) {
      // Forgotten since: the chat is left or the account signed out.
      if (chatRings.get(chatId) !== ring) continue
      keepOld(ring, readRing(await chatKeys.get(chatId), deviceKey).values())
      await chatKeys.put(sealRing(ring, deviceKey, directChats.has(chatId)), chatId)
    }
    return true
  })
  if (saved) for (const [chatId, ring] of rings) if (unsaved.get(chatId) === ring) unsaved.delete(chatId)
}

const inOrder = runSerial()
let nextSave: Promise<void> | undefined

/** What comes while a save runs goes together with the next one: each of them waits for the disk. */
function saveTogether(): Promise<void> {
  nextSave ??= inOrder(() => {
    nextSave = undefined
    return saveRings()
  })
  return nextSave
}

async function sealPlainRings(): Promise<void> {
  await transact(["kv", "chatKeys"], async (kv, chatKeys) => {
    const deviceKey = await deviceKeyIn(kv)
    if (!deviceKey) return
    const [ids, rings] = await Promise.all([chatKeys.getAllKeys(), chatKeys.getAll() as Promise<StoredRing[]>])
    for (const [i, stored] of rings.entries()) {
      if (!isSealed(stored)) await chatKeys.put(sealRing(readRing(stored, null), deviceKey), ids[i])
    }
  })
  if (unsaved.size) await saveRings()
}

whenDeviceKeyOpens(sealPlainRings)

/** Never fails: what can't be written now is held in memory and written with the next ring. */
export async function saveKeyRing(chatId: number, ring: ChatKeyRing): Promise<void> {
  chatRings.set(chatId, ring)
  unsaved.set(chatId, ring)
  try {
    if ((await deviceKeyState()) === "open") await saveTogether()
  } catch (error) {
    console.warn("[chat keys]", error)
  }
}

export const saveChatKey = (chatId: number, key: Uint8Array) => saveKeyRing(chatId, new Map([[1, key]]))

export async function forgetChatKey(chatId: number): Promise<void> {
  chatRings.delete(chatId)
  directChats.delete(chatId)
  unsaved.delete(chatId)
  await idb.del("chatKeys", chatId)
}

async function senderIdentityPub(chat: Chat, userId: number, timeout?: number): Promise<string | null> {
  if (userId === getAccountId() && myIdentityPub()) return myIdentityPub()
  // The one whose safety code the two compare. Anybody else who gives a key could read along.
  if (chat.type === "direct") return (chat.peer?.id === userId && chat.peer.identity_pub) || null
  // The copy of the list that this device kept has no members.
  const known = chat.members?.find(({ id }) => id === userId)
  if (known?.identity_pub) return known.identity_pub
  try {
    return (await api<UserReply>(`/api/users/${userId}`, { timeout })).user.identity_pub ?? null
  } catch {
    return null
  }
}

async function pairWith(identity: Uint8Array, pub: Promise<string | null>): Promise<Bytes | null> {
  try {
    return pairKey(identity, base64.dec((await pub) ?? ""))
  } catch {
    return null
  }
}

async function openEntries(
  identity: Uint8Array,
  chat: Chat,
  entries: ReceivedKey[],
  timeout?: number,
): Promise<ChatKeyRing> {
  const senders = new Map<number, Promise<Bytes | null>>()
  const opened: ChatKeyRing = new Map()
  for (const { key_version: version = 1, from_user_id: from, sealed_key } of entries) {
    if (opened.has(version)) continue
    // Once for each sender: a phone needs some milliseconds for it, and old groups have many versions.
    if (!senders.has(from)) senders.set(from, pairWith(identity, senderIdentityPub(chat, from, timeout)))
    const shared = await senders.get(from)
    const key = shared && tryOpen(shared, sealed_key)
    if (key) opened.set(version, key)
  }
  return opened
}

/**
 * Whether this device holds keys of the chat. It is sealed then, whatever the server calls it: one that says "bot" for a
 * moment must not get the words in the clear.
 */
export async function hasChatKey(chatId: number): Promise<boolean> {
  if (chatRings.has(chatId)) return true
  const stored = transact(["chatKeys"], (chatKeys) => chatKeys.getKey(chatId), "readonly")
  return (await stored.catch(() => undefined)) !== undefined
}

/** Null for a bot chat, which has no key. Fails when no key can be had at all. */
export async function fetchChatKey(
  told: Chat,
  { versions = [], timeout }: FetchKeyOptions = {},
): Promise<ChatKey | null> {
  if (told.type === "bot" && !(await hasChatKey(told.id))) return null
  const identity = await requireIdentity()
  const before = await localRing(told.id)
  const chat = asKnown(told)
  const listed = await api<ChatKeysReply>(`/api/chats/${chat.id}/keys`, { timeout }).then(
    (reply) => reply.keys ?? [],
    () => [],
  )
  const entries = listed.length ? listed : chat.key ? [chat.key] : []
  const opened = await openEntries(identity, chat, entries, timeout)
  if (heldIdentity() !== identity) throw new Error("Нет ключа идентичности")

  const local = chatRings.get(chat.id) ?? before
  let ring = local
  if (chat.type === "direct") {
    ring = directRing(local, opened)
  } else if (listed.length && opened.size) {
    ring = new Map(opened)
    const newest = Math.max(...opened.keys())
    // A version that did not open this time keeps its place, and so does one that is newer than the list: below zero,
    // new messages would be sealed with a key that was rotated out.
    const keep = new Set([...versions, ...listed.map((entry) => entry.key_version ?? 1)])
    for (const [version, key] of local) {
      if (version > 0 && !ring.has(version) && (keep.has(version) || version > newest)) ring.set(version, key)
    }
    keepOld(ring, local.values())
  } else if ([...opened.keys()].some((version) => !local.has(version))) {
    // The chat's record may be old: it only adds what this device lacks.
    ring = new Map([...opened, ...local])
  }
  if (!ring.size) throw new Error(entries.length ? "Не найден открытый ключ отправителя" : "Ключ чата недоступен")
  const isNews = chat.type === "direct" && !directChats.has(chat.id)
  if (isNews) directChats.add(chat.id)
  if (isNews || !sameRing(ring, local)) await saveKeyRing(chat.id, ring)
  return toChatKey(ring)
}

/** The key as this device has it, without a request. */
export async function localChatKey(chat: Chat): Promise<ChatKey | null> {
  if (chat.type === "bot" && !(await hasChatKey(chat.id))) return null
  try {
    await requireIdentity()
  } catch {
    return null
  }
  const ring = await localRing(chat.id)
  return ring.size ? toChatKey(ring) : null
}

/** Adds the key that the chat's record brings. A device that just signed in would else ask for the keys of every chat. */
export async function recordedChatKey(told: Chat): Promise<ChatKey | null> {
  const { key } = told
  if (!key) return null
  const identity = await requireIdentity()
  const before = await localRing(told.id)
  const chat = asKnown(told)
  if (before.has(key.key_version ?? 1)) return null
  const opened = await openEntries(identity, chat, [key])
  if (!opened.size || heldIdentity() !== identity) return null
  const local = chatRings.get(chat.id) ?? before
  if (chat.type === "direct") directChats.add(chat.id)
  const ring = chat.type === "direct" ? directRing(local, opened) : new Map([...opened, ...local])
  // The record brings it again: nobody has to wait for the disk.
  void saveKeyRing(chat.id, ring)
  return toChatKey(ring)
}

/** Every version that the server knows, for each of them. People without an identity key are left out. */
export function sealRingToMembers(
  key: Uint8Array & Partial<Pick<ChatKey, "versions">>,
  users: KeyReceiver[],
): Required<SealedKeyEntry>[] {
  const identity = heldIdentity()
  if (!identity) throw new Error("Нет ключа идентичности")
  const versions = key.versions ?? [[1, key]]
  return users.flatMap(({ id, identity_pub: pub }) => {
    if (!pub) return []
    const shared = pairKey(identity, base64.dec(pub))
    return versions.map(([version, each]) => ({
      user_id: id,
      key_version: version,
      sealed_key: encryptToBase64(shared, each),
    }))
  })
}

/** The one key, for each of them. People without an identity key are left out. */
export const sealKeyToMembers = (key: Uint8Array, users: KeyReceiver[]): SealedKeyEntry[] =>
  sealRingToMembers(new Uint8Array(key), users).map(({ user_id, sealed_key }) => ({ user_id, sealed_key }))

export const unsealWithIdentity = async (senderPub: string, sealed: Sealed): Promise<Bytes> =>
  unsealFrom(await requireIdentity(), senderPub, sealed)

async function rotate(chat: Chat): Promise<number | null> {
  const current = await fetchChatKey(chat)
  const members = chat.members ?? []
  if (!current || members.some((member) => !member.identity_pub)) throw new Error("У участника нет ключа шифрования")
  const key = newChatKey()
  // After the newest that the record knows, not that this device could open: a member may have sent rubbish for the
  // others. A record from before the last change is refused, and the group gets no second new key.
  const version = (chat.key ? (chat.key.key_version ?? 1) : Math.max(current.version, 0)) + 1
  try {
    await api(`/api/groups/${chat.id}/keys`, {
      method: "POST",
      body: { key_version: version, keys: sealKeyToMembers(key, members) },
    })
  } catch (error) {
    if ((error as ApiError).status === 409) return null
    throw error
  }
  await saveKeyRing(chat.id, new Map([...(await localRing(chat.id)), [version, key]]))
  return version
}

const rotations = new Map<number, Promise<number | null>>()

/** Gives the group a new key. Returns its version, or null when another member was first. */
export function rekeyGroup(chat: Chat): Promise<number | null> {
  const running = rotations.get(chat.id)
  if (running) return running
  const rotation = rotate(chat).finally(() => rotations.delete(chat.id))
  rotations.set(chat.id, rotation)
  return rotation
}

export async function approveJoinRequest(
  chat: Chat,
  user: KeyReceiver,
  versions: number[] = [1],
): Promise<Partial<ChatReply>> {
  if (!user.identity_pub) throw new Error("У пользователя нет ключа шифрования")
  const key = await fetchChatKey(chat, { versions })
  const keys = key ? sealRingToMembers(key, [user]) : []
  return api(`/api/groups/${chat.id}/requests/${user.id}`, {
    method: "POST",
    body: { approve: true, keys: keys.map(({ key_version, sealed_key }) => ({ key_version, sealed_key })) },
  })
}

/** The first answer of a key that opens, the current one first. Fails with the last key's error. */
function withRing<T>(key: Uint8Array & Partial<Pick<ChatKey, "ring">>, open: (key: Uint8Array) => T): T {
  let failure: unknown
  for (const each of key.ring ?? [key]) {
    try {
      return open(each)
    } catch (error) {
      failure = error
    }
  }
  throw failure
}

/** Sealed with the current key only. */
export const encryptPayload = (key: Uint8Array, payload: unknown): Sealed => encryptJson(key, payload)

/** Never throws: what no key opens becomes the payload {t: "error", text}. */
export function decryptPayload<T = { t: string; text?: string }>(key: Uint8Array, content: Sealed): T {
  try {
    return withRing(key, (each) => decryptJson<T>(each, content))
  } catch {
    return { t: "error", text: "Не удалось расшифровать сообщение" } as T
  }
}

export const encryptFile = (key: Uint8Array, bytes: Uint8Array): Bytes => aeadEncrypt(key, bytes)
export const decryptFile = (key: Uint8Array, bytes: Uint8Array): Bytes =>
  withRing(key, (each) => aeadDecrypt(each, bytes))
