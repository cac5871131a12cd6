import type { Message } from "@contract/message.ts"
import { withTimeout } from "../base/async.ts"
import { type Bytes, base64, newKey, publicKeyOf, sealFor, unsealFrom, utf8 } from "../base/crypto.ts"
import { parseServerTime } from "../base/dates.ts"
import { objectUrl } from "../base/object-url.ts"
import { forgetsSites, isFirefox } from "../base/platform.ts"
import { readKey, writeKey } from "../base/storage.ts"
import { listen } from "../base/window-events.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { ApiError, api } from "../net/api.ts"
import { mediaUrl, reprobeBases } from "../net/mirrors.ts"
import { certainNow } from "../net/session.ts"
import { NO_ANSWER, NO_CONNECTION, partsOf } from "../net/transport.ts"
import type { ChatKey } from "./chat-keys.ts"
import { openFile, openFromVault, sealForVault } from "./file-sealer.ts"
import { type Store, transact } from "./local-db.ts"
import { noTrace } from "./lock-config.ts"

interface MediaInfo {
  id: number
  chat: number | null
  /** Bytes of the plain file. */
  size: number
  /** Milliseconds since 1970; 0 when unknown. */
  at: number
  /** When its message deletes itself; milliseconds since 1970. */
  until?: number
  /** When its message was sent; milliseconds since 1970. */
  sent?: number
}

export interface MediaStats {
  count: number
  bytes: number
  /** Largest first. */
  chats: { chat: number | null; count: number; bytes: number }[]
}

export type FileMessage = Pick<Message, "id" | "file_url" | "expires_at"> & {
  created_at?: Message["created_at"]
  chat_id?: number
  meta?: Message["meta"] | null
}
export type FilePayload = { mime?: string; url?: string }

/** A file as it comes and goes: unsealed. */
interface MediaFile extends Omit<MediaInfo, "id" | "size"> {
  file: Blob
  /** The server keeps it only until every device has said that it has it. */
  ephemeral?: boolean
}

/**
 * One sealed file. Its key in the database is [owner, message id]: two accounts of one device may hold the same
 * message. Older entries lie under the bare id; the oldest of them are not sealed and have no owner.
 */
interface MediaVaultEntry {
  owner?: string
  iv?: Bytes
  /** A blob when they are many: the page would stand still while the database copies them. */
  bytes: Bytes | Blob
  mime: string
  at?: number
  chat?: number | null
  size?: number
  sent?: number
}

interface Vault {
  /** The owner's identity public key. */
  id: string
  key: CryptoKey
  backupKey: CryptoKey
}

/** Beside each file, so that a list doesn't read the files. Older entries have theirs under the owner "". */
const infoKey = (owner: string, id: IDBValidKey) => ["info", owner, id]
const infosOf = (owner: string) => IDBKeyRange.bound(["info", owner], ["info", owner, []])
/** Arrays sort behind everything else. */
const bareIds = () => IDBKeyRange.upperBound([], true)

interface Owner {
  priv: Uint8Array
  pub: string
}

/** The address of an opened file, for as long as somebody shows it. */
interface ShownUrl {
  url: string
  users: number
}

/** A row that is drawn anew, or comes back into sight, finds its picture at once. */
const URL_LINGERS_MS = 3000
const NO_BYTE_MS = 20_000

let owner: Owner | null = null
let opening: Promise<Vault> | null = null
let urls = new Map<number, ShownUrl>()
/** Files that only memory holds: for good in no-trace mode, else until they can be written. */
const held = new Map<number, MediaFile & { write: boolean }>()
const loads = new Map<number, Promise<Blob>>()
/** What has come of the files whose download broke off, by their paths. */
const begun = new Map<string, Blob>()
/** The latest write of each file. Who drops the file takes it from here, and a write that still runs stores nothing. */
const writes = new Map<number, object>()

async function aesKey(secret: Uint8Array): Promise<CryptoKey> {
  return crypto.subtle.importKey("raw", new Uint8Array(secret), "AES-GCM", false, ["encrypt", "decrypt"])
}

async function deriveBackupKey(identityPriv: Uint8Array): Promise<CryptoKey> {
  const from = await crypto.subtle.importKey("raw", new Uint8Array(identityPriv), "HKDF", false, ["deriveKey"])
  const how = {
    name: "HKDF",
    hash: "SHA-256",
    salt: utf8("dizerevuz/vault-crypts"),
    info: utf8("vellomirk/backup-v1"),
  }
  return crypto.subtle.deriveKey(how, from, { name: "AES-GCM", length: 256 }, false, ["encrypt", "decrypt"])
}

async function open(priv: Uint8Array, pub: string): Promise<Vault> {
  // The wrong key would open nothing and so replace the vault of whom the public one belongs to.
  if (base64.enc(publicKeyOf(priv)) !== pub) throw new Error("Ключ идентичности не совпадает")
  // One transaction: of two tabs that each made a key, one would seal files that never open again.
  const secret = await transact(["kv"], async (kv) => {
    const vaults: Record<string, string> = (await kv.get("media_vaults")) ?? {}
    try {
      if (vaults[pub]) return unsealFrom(priv, pub, vaults[pub])
    } catch {}
    const fresh = newKey()
    await kv.put({ ...vaults, [pub]: sealFor(priv, pub, fresh) }, "media_vaults")
    return fresh
  })
  return { id: pub, key: await aesKey(secret), backupKey: await deriveBackupKey(priv) }
}

/** The open vault, or null. One that failed to open is tried again. */
export async function openedVault(): Promise<Vault | null> {
  const asked = owner
  if (!asked) return null
  const vault = await (opening ?? start(asked)).catch(() => null)
  return asked === owner ? vault : openedVault()
}

function start({ priv, pub }: Owner): Promise<Vault> {
  const run = open(priv, pub)
  opening = run
  run.then(writeHeld, () => {
    if (opening === run) opening = null
  })
  return run
}

export async function openMediaVault(identityPriv: Uint8Array, identityPub: string): Promise<void> {
  owner = { priv: identityPriv, pub: identityPub }
  await start(owner)
  // Firefox asks the person, at every start anew: once is enough.
  if (isFirefox) {
    if (readKey("vm_persist_asked")) return
    writeKey("vm_persist_asked", "1")
  }
  // Not awaited: it takes as long as the answer.
  void navigator.storage?.persist?.().catch(() => {})
}

export function resetMediaVault(): void {
  owner = null
  opening = null
  for (const { url } of urls.values()) URL.revokeObjectURL(url)
  urls = new Map()
  held.clear()
  loads.clear()
  begun.clear()
}

onAccountWipe(resetMediaVault)

/** Older entries that this account may take over or remove. */
async function deleteBare(media: Store, id: number, mine: string | undefined): Promise<void> {
  const bare: MediaVaultEntry | undefined = await media.get(id)
  if (!bare || (bare.iv && bare.owner !== mine)) return
  await media.delete(id)
  await media.delete(infoKey("", id))
}

/** Fails when the file can't be stored; returns false when it was dropped meanwhile. */
async function seal(
  vault: Vault,
  id: number,
  { file, chat, at, until, sent, ephemeral }: MediaFile,
  onlyOverBare = false,
): Promise<boolean> {
  const write = {}
  writes.set(id, write)
  try {
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const bytes = await sealForVault({ key: vault.key, iv }, file)
    const entry = { owner: vault.id, iv, bytes, mime: file.type, at, chat, size: file.size, sent }
    const stored = await transact(["media"], async (media) => {
      if (writes.get(id) !== write || noTrace()) return false
      if (onlyOverBare && !(await media.getKey(id))) return false
      await media.put(entry satisfies MediaVaultEntry, [vault.id, id])
      await media.put({ id, chat, size: file.size, at, until, sent } satisfies MediaInfo, infoKey(vault.id, id))
      await deleteBare(media, id, vault.id)
      return true
    })
    if (stored) held.delete(id)
    if (stored && ephemeral && !forgetsSites) {
      void api(`/api/messages/${id}/downloaded`, { method: "POST" }).catch(() => {})
    }
    return stored
  } finally {
    if (writes.get(id) === write) writes.delete(id)
  }
}

let writing = false

/** Whether only this page has the file, and shouldn't. */
export const isUnwritten = (id: number): boolean => held.get(id)?.write === true

/** Tries the files again that the disk didn't take. One run at a time: each holds a whole file in memory, twice. */
export async function writeHeld(): Promise<void> {
  if (writing) return
  writing = true
  for (const [id, item] of held) {
    // Asked again for each: the account may have changed meanwhile.
    const vault = item.write && (await openedVault())
    // One that is too large for the disk must not keep the others from it.
    if (vault) await seal(vault, id, item).catch((error) => console.warn("[media vault]", error))
  }
  writing = false
}

/** Fails when the file can't be stored. Returns whether the disk has it: in no-trace mode only memory does. */
export async function restoreMedia(id: number, item: MediaFile): Promise<boolean> {
  const vault = noTrace() ? null : await openedVault()
  if (noTrace()) {
    held.set(id, { ...item, write: false })
    return false
  }
  if (!vault) throw new Error("Ключ аккаунта недоступен — войдите заново")
  return seal(vault, id, item)
}

/**
 * Never fails. Returns whether the file lies on the disk; otherwise memory holds it. `message`: of which it is the file, as
 * it was sent or received.
 */
export async function storeMedia(
  id: number,
  file: Blob,
  mime: string,
  chat: number | null = null,
  at = Date.now(),
  message: Partial<Pick<Message, "created_at" | "expires_at">> & Pick<FileMessage, "meta"> = {},
): Promise<boolean> {
  const [sent, until] = [message.created_at, message.expires_at].map((time) => parseServerTime(time)?.getTime())
  const { ephemeral } = message.meta ?? {}
  const item = { file: file.type === mime ? file : new Blob([file], { type: mime }), chat, at, until, sent, ephemeral }
  try {
    const stored = await restoreMedia(id, item)
    if (stored && held.size) void writeHeld()
    return stored
  } catch (error) {
    console.warn("[media vault]", error)
    held.set(id, { ...item, write: true })
    return false
  }
}

/** A service that was restored from an older copy gives out ids again, and the file of that id is another message's. */
function belongsTo(message: Partial<FileMessage>, { chat = null, sent }: Partial<MediaInfo>): boolean {
  const time = parseServerTime(message.created_at)?.getTime()
  return (!sent || !time || sent === time) && (chat === null || !message.chat_id || chat === message.chat_id)
}

/** `message`: whose file it has to be. */
export async function getStoredMedia(id: number, message: Partial<FileMessage> = {}): Promise<Blob | null> {
  const inMemory = held.get(id)
  if (inMemory && belongsTo(message, inMemory)) return inMemory.file
  if (noTrace()) return null
  const vault = await openedVault()
  try {
    const find = async (media: Store): Promise<(MediaVaultEntry | undefined)[]> => {
      const own = vault && (await media.get([vault.id, id]))
      return [own, own ?? (await media.get(id))]
    }
    const [own, entry] = await transact(["media"], find, "readonly")
    if (!entry || (entry.iv && entry.owner !== vault?.id) || !belongsTo(message, entry)) return null
    const { bytes, iv, mime } = entry
    const file =
      iv && vault ? await openFromVault({ key: vault.key, iv }, bytes, mime) : new Blob([bytes], { type: mime })
    const item = { file, chat: entry.chat ?? null, at: entry.at ?? 0 }
    if (!own && vault) void seal(vault, id, item, true).catch(() => {})
    return file
  } catch {
    return null
  }
}

const UNAVAILABLE = "Файл недоступен (возможно, удалён с сервера)"
const GONE = "Файл больше не хранится на сервере"

/** Trying again is no use. `text`: of the failure. */
export const isFileGone = (text: string): boolean => /больше не хранится/i.test(text)

async function ask(url: string, from: number): Promise<Response> {
  const stop = new AbortController()
  const headers: HeadersInit = from > 0 ? { Range: `bytes=${from}-` } : {}
  try {
    return await withTimeout(fetch(url, { signal: stop.signal, headers }), NO_BYTE_MS)
  } catch (error) {
    stop.abort()
    throw new ApiError((error as Error).message === "timeout" ? NO_ANSWER : NO_CONNECTION)
  }
}

/**
 * Takes as long as it takes, but not for ever: others wait for their turn. Where it broke off it goes on, at once as long
 * as something comes, and when somebody asks again.
 */
async function download(path: string): Promise<Blob> {
  for (;;) {
    const before = begun.get(path)
    const parts: BlobPart[] = []
    let isLineBack = false
    const off = listen("vm:socket-connect", () => {
      isLineBack = true
    })
    try {
      const response = await ask(mediaUrl(path)!, before?.size ?? 0)
      // It broke off behind its last byte.
      if (before && response.status === 416) {
        begun.delete(path)
        return before
      }
      if (!response.ok) throw new Error(UNAVAILABLE)
      if (before && response.status === 206) parts.push(before)
      for await (const part of partsOf(response, null, NO_BYTE_MS)) parts.push(part)
      begun.delete(path)
      return new Blob(parts)
    } catch (error) {
      const now = new Blob(parts)
      if (now.size > (before?.size ?? 0)) begun.set(path, now)
      // A request from before a silence still hangs when the line is back, and fails long after it.
      else if (!isLineBack) throw error
      await reprobeBases()
    } finally {
      off()
    }
  }
}

async function load(message: FileMessage, key: ChatKey | null, payload: FilePayload): Promise<Blob> {
  const { id, file_url: path, meta, chat_id: chat = null } = message
  const stored = await getStoredMedia(id, message)
  if (stored) return stored
  const type = payload.mime || "application/octet-stream"
  // These stay on the server, unsealed.
  const external = meta?.external && payload.url
  if (external) return (await download(external)).slice(0, undefined, type)

  if (!path) throw new Error(GONE)
  if (!key) throw new Error("Ключ чата недоступен")
  const file = await openFile(key, await download(path), type)
  if (loads.has(id)) await storeMedia(id, file, type, chat, undefined, message)
  return file
}

/** The stored copy, else the server's. Asked for twice at once, it is fetched once: the first may be the last. */
export function loadMessageMedia(message: FileMessage, key: ChatKey | null, payload: FilePayload): Promise<Blob> {
  const { id } = message
  const running = loads.get(id)
  if (running) return running
  const run = load(message, key, payload).finally(() => {
    if (loads.get(id) === run) loads.delete(id)
  })
  loads.set(id, run)
  return run
}

/** Fetches the file into the store, unless it is there already. What stays on the server is left there. */
export async function keepMedia(message: FileMessage, key: ChatKey | null, payload: FilePayload): Promise<void> {
  const { id, meta } = message
  if ((meta?.external && payload.url) || held.has(id)) return
  const vault = noTrace() ? null : await openedVault()
  const stored: MediaInfo | null =
    vault && (await transact(["media"], (media) => media.get(infoKey(vault.id, id)), "readonly"))
  if (!stored || !belongsTo(message, stored)) await loadMessageMedia(message, key, payload)
}

/**
 * Whoever asks gives it back with `releaseMediaUrl`: the file stays in memory until then. `check`: fails when the file, or
 * what lies under its address on the server, must not be shown.
 */
export async function mediaObjectUrl(
  message: FileMessage,
  key: ChatKey | null,
  payload: FilePayload,
  check?: (file: Blob | string) => Promise<void>,
): Promise<string> {
  const external = message.meta?.external && mediaUrl(payload.url)
  if (external) {
    await check?.(external)
    return external
  }
  const { id } = message
  const cache = urls
  if (!cache.has(id)) {
    const file = await loadMessageMedia(message, key, payload)
    await check?.(file)
    if (cache !== urls) throw new Error(UNAVAILABLE)
    if (!cache.has(id)) cache.set(id, { url: objectUrl(file), users: 0 })
  }
  const shown = cache.get(id)!
  shown.users++
  return shown.url
}

export function releaseMediaUrl(id: number): void {
  const shown = urls.get(id)
  if (!shown || --shown.users > 0) return
  setTimeout(() => {
    if (shown.users > 0 || urls.get(id) !== shown) return
    urls.delete(id)
    URL.revokeObjectURL(shown.url)
  }, URL_LINGERS_MS)
}

async function dropAll(ids: number[]): Promise<void> {
  if (ids.length === 0) return
  for (const id of ids) {
    const shown = urls.get(id)
    if (shown) URL.revokeObjectURL(shown.url)
    for (const memory of [urls, held, loads, writes]) memory.delete(id)
  }
  await deleteStored(ids)
}

async function deleteStored(ids: number[]): Promise<void> {
  const mine = owner?.pub
  await transact(["media"], async (media) => {
    for (const id of ids) {
      if (mine) await media.delete([mine, id])
      if (mine) await media.delete(infoKey(mine, id))
      await deleteBare(media, id, mine)
    }
  })
}

export const dropMedia = (id: number): Promise<void> => dropAll([id])

type BareInfo = MediaInfo & { owner: string | null }

async function describeBare(id: number): Promise<BareInfo | null> {
  return transact(["media"], async (media) => {
    const entry: MediaVaultEntry | undefined = await media.get(id)
    if (!entry) return null
    const { bytes, chat = null, at = 0, size = (bytes as Bytes | undefined)?.length ?? 0 } = entry
    const info = { id, chat, size, at, owner: entry.iv ? (entry.owner ?? "") : null }
    await media.put(info, infoKey("", id))
    return info
  })
}

/** The older entries. Each of them is read once, one after another, and has its info from then on. */
async function listBare(mine: string | undefined): Promise<MediaInfo[]> {
  const [ids, infos] = await transact(
    ["media"],
    async (media) => [await media.getAllKeys(bareIds()), await media.getAll(infosOf(""))] as const,
    "readonly",
  )
  const known = new Map((infos as BareInfo[]).map((info) => [info.id, info]))
  const found: MediaInfo[] = []
  for (const id of ids as number[]) {
    const info = known.get(id) ?? (await describeBare(id).catch(() => null))
    if (info && (info.owner === null || info.owner === mine)) found.push(info)
  }
  return found
}

/** What this account can read. */
export async function listMedia(): Promise<MediaInfo[]> {
  const vault = await openedVault()
  const own: MediaInfo[] = vault
    ? await transact(["media"], (media) => media.getAll(infosOf(vault.id)), "readonly")
    : []
  const ids = new Set(own.map((info) => info.id))
  const older = (await listBare(vault?.id)).filter((info) => !ids.has(info.id))
  return [...own, ...older].map(({ id, chat, size, at, until }) => ({ id, chat, size, at, until }))
}

export async function mediaStats(): Promise<MediaStats> {
  const chats = new Map<number | null, MediaStats["chats"][number]>()
  const list = await listMedia()
  for (const { chat, size } of list) {
    const { count = 0, bytes = 0 } = chats.get(chat) ?? {}
    chats.set(chat, { chat, count: count + 1, bytes: bytes + size })
  }
  return {
    count: list.length,
    bytes: list.reduce((sum, { size }) => sum + size, 0),
    chats: [...chats.values()].sort((a, b) => b.bytes - a.bytes),
  }
}

async function dropWhere(gone: (info: MediaInfo) => boolean): Promise<number> {
  const list = (await listMedia()).filter(gone)
  await dropAll(list.map(({ id }) => id))
  return list.length
}

/** No chat: everything of this account; null: what has no chat. `upTo`: the last message whose file goes. */
export const clearMedia = (chat?: number | null, upTo = Number.POSITIVE_INFINITY): Promise<number> =>
  dropWhere((info) => (chat === undefined || info.chat === chat) && info.id <= upTo)

/**
 * A page of a chat's history holds all that is left between its first message and its last one: the files of others in
 * between go, unless they were stored since it was asked for. Nothing outside is touched: an answer that is empty or ends
 * early costs no file.
 */
export async function dropDeletedMedia(chat: number, page: Pick<Message, "id">[], askedAt: number): Promise<void> {
  const left = new Set(page.map(({ id }) => id))
  if (!owner || left.size < 2) return
  const [first, last] = [Math.min(...left), Math.max(...left)]
  const range = IDBKeyRange.bound(infoKey(owner.pub, first), infoKey(owner.pub, last))
  const infos: MediaInfo[] = await transact(["media"], (media) => media.getAll(range), "readonly")
  const gone = infos.filter((info) => info.chat === chat && info.at < askedAt && !left.has(info.id))
  await dropAll(gone.map(({ id }) => id))
}

/** Only from the disk: what is on the screen stays there. Other accounts' files may be their only copies. */
export const emptyMediaVault = (mine = owner?.pub): Promise<void> =>
  transact(["media"], async (media) => {
    if (mine) await media.delete(IDBKeyRange.bound([mine], [mine, []]))
    if (mine) await media.delete(infosOf(mine))
    for (const id of await media.getAllKeys(bareIds())) await deleteBare(media, id as number, mine)
  })

/** 0: forever. */
export const getMediaKeepDays = (): number => Number(readKey("vm_media_keep_days")) || 0

export function setMediaKeepDays(days: number): void {
  writeKey("vm_media_keep_days", days > 0 ? String(days) : null)
}

const isOlder = (days: number) => {
  const cutoff = Date.now() - days * 86_400_000
  return ({ at }: MediaInfo) => at !== 0 && at < cutoff
}

/** How many files `pruneMedia` would delete. */
export const countOldMedia = async (days: number): Promise<number> => (await listMedia()).filter(isOlder(days)).length

/** Returns how many were too old. What deletes itself goes at its time, whether or not its chat is opened again. */
export async function pruneMedia(days = getMediaKeepDays()): Promise<number> {
  const now = certainNow()
  await dropWhere(({ until = Number.POSITIVE_INFINITY }) => until <= now)
  return days > 0 && !noTrace() ? dropWhere(isOlder(days)) : 0
}
