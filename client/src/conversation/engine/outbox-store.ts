import { findKeys, readJson, writeKey } from "@/core/base/storage.ts"
import { askBeforeLoss, holdsUnsent } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { getAccountId, getCachedUser } from "@/core/net/session.ts"
import { idb, type Store, transact } from "@/core/vault/local-db.ts"
import { noTrace, onNoTrace } from "@/core/vault/lock-config.ts"
import type { MessagePayload } from "../shared/message.ts"

/** A message that waits until the server has taken it. */
export interface OutboxItem {
  chat_id: number
  client_id: string
  /** Who wrote it: it must never go out under another account of this device. */
  sender_id: number
  /** When it was first sent; milliseconds since 1970. */
  at: number
  /** Id of the message whose new text it is. */
  edits?: number
  /** "form" carries a file. */
  kind: "json" | "form"
  /** Without a file: everything that is posted. */
  body?: Record<string, unknown>
  /** "form": the text fields. */
  fields?: Record<string, string>
  /** Sealed with the chat's key, if it has one. */
  file?: Blob
  /** The file is as it was picked: what is sent of it is made when its turn comes. */
  raw?: boolean
  /** A voice message: it doesn't wait for other files. */
  voice?: boolean
  /** Type of the plain file. */
  mime?: string
  /** Only of what isn't sealed: what its copy shows. */
  payload?: MessagePayload
  /** The plain file, while the page has it: never stored. */
  plain?: Blob
  /** A resumable upload of the file that was begun. */
  upload_id?: string
  /** The server's final refusal: only the person tries again. */
  refused?: string
  /** Takes the place of the send id as idempotency key after a refusal, which the server would repeat. */
  idem_key?: string
}

const listKey = (chatId: number) => `outbox:${chatId}`
// Apart from the lists: they are written often, the sealed file once.
const fileKey = (sendId: string) => `outbox:file:${sendId}`
// The page may go with the press, and the database takes its time: until it has a text, that lies beside the drafts.
const pressKey = (sendId: string) => `vm_draft_sent_${sendId}`

/** What no-trace mode keeps off the disk, and what a full disk didn't take. */
const memory = new Map<string, OutboxItem>()
onAccountWipe(() => memory.clear())
// Another account may have signed in in another tab: then this one has to start anew by itself.
askBeforeLoss(() => getCachedUser()?.id === getAccountId() && [...memory.values()].some(isMine))
/** What is being written at this moment, by send id. */
const puts = new Map<string, Promise<void>>()
/** Done with, but a full disk couldn't delete them: they would go out again and again. */
const done = new Set<string>()

async function changeList(kv: Store, chatId: number, edit: (items: OutboxItem[]) => OutboxItem[]): Promise<void> {
  const items = edit((await kv.get(listKey(chatId))) ?? [])
  if (items.length) await kv.put(items, listKey(chatId))
  else await kv.delete(listKey(chatId))
}

const without = (sendId: string) => (items: OutboxItem[]) => items.filter((item) => item.client_id !== sendId)

/** Another account of this device may be a member of the same chat. */
export const isMine = (item: OutboxItem) => item.sender_id === getAccountId()

/** False when the disk doesn't take it. */
async function write(item: OutboxItem): Promise<boolean> {
  const { file, ...entry } = item
  const put = async (kv: Store) => {
    // Signed out or switched to no-trace mode while the database was on its way.
    if (noTrace() || !isMine(item)) return false
    if (file) await kv.put(file, fileKey(item.client_id))
    await changeList(kv, item.chat_id, (items) => [...without(item.client_id)(items), entry])
    return true
  }
  return transact(["kv"], put).catch((error) => {
    console.warn("[outbox]", error)
    return false
  })
}

async function erase({ chat_id, client_id }: Pick<OutboxItem, "chat_id" | "client_id">): Promise<void> {
  const remove = async (kv: Store) => {
    await changeList(kv, chat_id, without(client_id))
    await kv.delete(fileKey(client_id))
  }
  await transact(["kv"], remove).catch(() => done.add(client_id))
}

const storedChats = async () =>
  (await idb.keys("kv")).flatMap((key) => {
    const [, chatId] = /^outbox:(\d+)$/.exec(String(key)) ?? []
    return chatId ? [Number(chatId)] : []
  })

/** Puts into place what a page that is gone by now left beside the drafts. */
async function takePressed(): Promise<void> {
  for (const key of findKeys(/^vm_draft_sent_/)) {
    const item = readJson<OutboxItem>(key)
    if (!item || !isMine(item) || puts.has(item.client_id)) continue
    if (noTrace()) memory.set(item.client_id, item)
    if (noTrace() || (await write(item))) writeKey(key, null)
  }
}

async function move(): Promise<void> {
  await takePressed()
  if (!noTrace()) {
    for (const item of [...memory.values()]) if (await write(item)) memory.delete(item.client_id)
    return
  }
  for (const chatId of await storedChats()) {
    // Another account's stay where they are: they are its only copies.
    for (const item of ((await idb.get<OutboxItem[]>("kv", listKey(chatId))) ?? []).filter(isMine)) {
      // A blob of the database would keep its bytes on the disk.
      const bytes = await (await outboxFile(item))?.arrayBuffer().catch(() => null)
      memory.set(item.client_id, { ...item, file: bytes ? new Blob([bytes]) : undefined })
      await erase(item)
    }
  }
}

const tryMove = () => move().catch((error) => console.warn("[outbox]", error))
let moved: Promise<void> | undefined

/** Once what waits lies where the mode wants it. */
function inPlace(): Promise<void> {
  moved ??= tryMove()
  return moved
}
// At once: a closed page would take along what only its memory holds.
onNoTrace(() => {
  moved = inPlace().then(tryMove)
})

/** Texts that this page has written and the service hasn't taken yet: their chats, by send id. */
const texts = new Map<string, number>()
/** Chats in which no other text waits. */
const quiet = new Set<number>()
onAccountWipe(() => {
  texts.clear()
  quiet.clear()
})
globalThis.addEventListener?.("storage", ({ key, newValue }) => {
  // Written in another tab.
  if (newValue && key?.startsWith(pressKey(""))) quiet.delete((JSON.parse(newValue) as OutboxItem).chat_id)
})

/** No other text of its chat waits, as far as this page knows: it can go out without a look at the list. */
export function isOnlyText({ kind, chat_id, client_id }: OutboxItem): boolean {
  const isOther = ([id, chatId]: [string, number]) => chatId === chat_id && id !== client_id
  return kind !== "form" && quiet.has(chat_id) && ![...texts].some(isOther)
}

function noteTexts(chatId: number, list: OutboxItem[]): void {
  const waiting = new Set(
    list.filter(({ kind, refused }) => kind !== "form" && !refused).map(({ client_id }) => client_id),
  )
  // Another tab may have sent them.
  for (const [id, chat] of texts) if (chat === chatId && !waiting.has(id) && !puts.has(id)) texts.delete(id)
  if ([...waiting].every((id) => texts.has(id))) quiet.add(chatId)
  else quiet.delete(chatId)
}

/** Oldest first, without their files. */
export async function outboxList(chatId: number): Promise<OutboxItem[]> {
  await inPlace()
  await takePressed()
  await Promise.all(puts.values())
  const stored = (await idb.get<OutboxItem[]>("kv", listKey(chatId)).catch(() => null)) ?? []
  const waiting = stored.filter(({ client_id }) => !done.has(client_id) && !memory.has(client_id))
  const held = [...memory.values()].filter((item) => item.chat_id === chatId)
  const list = [...waiting, ...held].sort((a, b) => a.at - b.at)
  noteTexts(chatId, list)
  return list
}

export async function outboxChats(): Promise<number[]> {
  await inPlace()
  await takePressed()
  const stored = await storedChats().catch(() => [])
  return [...new Set([...stored, ...[...memory.values()].map((item) => item.chat_id)])]
}

/** Edits that nobody has sent yet are drafts. */
function isOnlyBegun(key: string): boolean {
  const kept = readJson<{ begun?: unknown }[]>(key)
  return Array.isArray(kept) && kept.every(({ begun }) => begun)
}

/** Something would be lost with what the device keeps of the account that is signed in on it: not always this tab's. */
export async function hasUnsent(): Promise<boolean> {
  if (holdsUnsent()) return true
  // The new texts of old messages, and what a page left that has just gone.
  if (findKeys(/^vm_draft_(un)?sent_/).some((key) => !isOnlyBegun(key))) return true
  const lists = await Promise.all((await outboxChats()).map(outboxList))
  const signedIn = getCachedUser()?.id
  return lists.flat().some((item) => item.sender_id === signedIn)
}

export const outboxItem = async (chatId: number, sendId: string): Promise<OutboxItem | undefined> =>
  (await outboxList(chatId)).find((item) => item.client_id === sendId)

export const outboxFile = async ({ client_id, file }: OutboxItem): Promise<Blob | undefined> =>
  file ?? (await idb.get<Blob>("kv", fileKey(client_id)).catch(() => undefined))

/**
 * Takes the place of the item with the same send id. A text can't be lost from the call on, a file once it is stored.
 * Never fails: what the disk doesn't take, memory holds.
 */
export function outboxPut({ plain, ...item }: OutboxItem): Promise<void> {
  const { client_id, chat_id, kind } = item
  if (kind !== "form") texts.set(client_id, chat_id)
  if (kind !== "form" && !noTrace()) writeKey(pressKey(client_id), JSON.stringify(item))
  const store = async () => {
    await inPlace()
    const isStored = !noTrace() && (await write(item))
    if (!isStored && isMine(item)) memory.set(client_id, item)
    if (isStored || noTrace() || !isMine(item)) writeKey(pressKey(client_id), null)
  }
  const put = store().finally(() => {
    if (puts.get(client_id) === put) puts.delete(client_id)
  })
  puts.set(client_id, put)
  return put
}

/** Does nothing when the item is gone. */
export async function outboxPatch(
  { chat_id, client_id }: Pick<OutboxItem, "chat_id" | "client_id">,
  patch: Pick<OutboxItem, "upload_id"> | Pick<OutboxItem, "refused" | "idem_key">,
): Promise<void> {
  await inPlace()
  await puts.get(client_id)
  const held = memory.get(client_id)
  if (held) memory.set(client_id, { ...held, ...patch })
  else {
    const edit = (items: OutboxItem[]) =>
      items.map((item) => (item.client_id === client_id ? { ...item, ...patch } : item))
    await transact(["kv"], (kv) => changeList(kv, chat_id, edit)).catch(() => {})
  }
}

export async function outboxRemove(item: Pick<OutboxItem, "chat_id" | "client_id">): Promise<void> {
  await inPlace()
  // What is still being written would stay.
  await puts.get(item.client_id)
  texts.delete(item.client_id)
  memory.delete(item.client_id)
  writeKey(pressKey(item.client_id), null)
  await erase(item)
}
