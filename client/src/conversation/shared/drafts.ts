import { findKeys } from "@/core/base/storage.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { onChangedElsewhere, readDraft, restored, writeDraft } from "@/core/vault/drafts.ts"
import type { NextAccess } from "./next-access.ts"

/** What left the message field and may not have arrived: a new message, or the new text of an old one. */
export interface Unsent {
  /** The send id. It stays over all tries: whatever became of them, the server takes it once. */
  key: string
  text: string
  /** Id of the message that it changes. */
  edited?: number
  /** Nobody has sent this edit yet. "last": nothing else was written since, and the field goes on with it. */
  begun?: "last" | "aside"
  /** When the message of such an edit deletes itself; milliseconds since 1970. */
  until?: number
  /** Id of the message that it answers. */
  reply?: number
  /** Where it was begun, in a group with topics. */
  topic?: number
  access?: NextAccess | null
}

// The account's wipe removes everything that begins like this.
const textKey = (chatId: number) => `vm_draft_${chatId}`
const replyKey = (chatId: number) => `vm_draft_reply_${chatId}`
const topicKey = (chatId: number) => `vm_draft_topic_${chatId}`
const accessKey = (chatId: number) => `vm_draft_access_${chatId}`
const unsentKey = (chatId: number | "") => `vm_draft_unsent_${chatId}`

/** What this page is sending: it is in nobody's way, but must outlive a closed page. */
const onTheWay = new Set<string>()
onAccountWipe(() => onTheWay.clear())
/** The outbox has it, perhaps from an earlier page. */
export const noteOnTheWay = (sendId: string) => void onTheWay.add(sendId)

function listOf(chatId: number): Unsent[] {
  try {
    const kept = JSON.parse(readDraft(unsentKey(chatId)) || "[]") as Unsent[]
    return Array.isArray(kept) ? kept : []
  } catch {
    return []
  }
}
const writeList = (chatId: number, unsent: Unsent[]) =>
  writeDraft(unsentKey(chatId), unsent.length ? JSON.stringify(unsent) : null)

const lastEditIn = (all: Unsent[], messageId: number) => all.findLast(({ edited }) => edited === messageId)

/** The newest text that this device has for a message: it may still be on its way. */
export const lastEdit = (chatId: number, messageId: number) => lastEditIn(listOf(chatId), messageId)

/** What waits to be gone on with, oldest first; of a message only its newest text. */
export function getUnsent(chatId: number): Unsent[] {
  const all = listOf(chatId)
  const isNewest = (unsent: Unsent) => unsent.edited === undefined || lastEditIn(all, unsent.edited) === unsent
  return all.filter((unsent) => !onTheWay.has(unsent.key) && isNewest(unsent))
}

/** Adds it, or puts it in the place of what had that send id. */
export function putUnsent(chatId: number, unsent: Unsent, old = unsent.key): void {
  const all = listOf(chatId)
  const at = all.findIndex(({ key }) => key === old)
  writeList(chatId, at < 0 ? [...all, unsent] : all.with(at, unsent))
}

/** To be called before its request: a page that is closed meanwhile loses nothing. */
export function keepUnsent(chatId: number, unsent: Unsent): void {
  const { key, edited } = unsent
  onTheWay.add(key)
  putUnsent(chatId, unsent)
  if (edited === undefined) return
  // It takes the place of older texts of its message, whatever becomes of them.
  for (const old of listOf(chatId)) if (old.edited === edited && old.key !== key) dropUnsent(chatId, old.key)
}

/** It has arrived, or the person has gone on with it. Without a send id: everything of the chat. */
export function dropUnsent(chatId: number, sendId?: string): void {
  const all = listOf(chatId)
  const rest = sendId === undefined ? [] : all.filter(({ key }) => key !== sendId)
  if (rest.length < all.length) writeList(chatId, rest)
  if (sendId !== undefined) onTheWay.delete(sendId)
}

/** Something else is written now: edits that were only begun wait until their messages are edited again. */
export function layEditsAside(chatId: number): void {
  for (const unsent of listOf(chatId)) if (unsent.begun === "last") putUnsent(chatId, { ...unsent, begun: "aside" })
}

/** The message was deleted: what was begun from its words goes too. */
export function forgetEdit(chatId: number, messageId: number): void {
  for (const { key, edited, begun } of listOf(chatId)) if (begun && edited === messageId) dropUnsent(chatId, key)
}

/** Messages whose chats nobody has opened since have deleted themselves: what was begun from their words goes too. */
export function forgetExpiredEdits(now = Date.now()): void {
  for (const name of findKeys(/^vm_draft_unsent_\d+$/)) {
    const chatId = Number(name.slice(unsentKey("").length))
    for (const { key, begun, until } of listOf(chatId)) if (begun && until && until <= now) dropUnsent(chatId, key)
  }
}

const listeners = new Set<() => void>()
const tellGivenBack = () => {
  for (const listener of listeners) listener()
}
/** Calls back when something has come back. */
export function onGivenBack(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

void restored.then((isNews) => isNews && tellGivenBack())

/** It didn't arrive. `nextId`: the send id of the next try. What was dropped meanwhile stays gone. */
export function giveBack(chatId: number, sendId: string, nextId: string): void {
  const unsent = listOf(chatId).find(({ key }) => key === sendId)
  if (!unsent) return
  putUnsent(chatId, { ...unsent, key: nextId }, sendId)
  onTheWay.delete(sendId)
  tellGivenBack()
}

/** The text as it was typed or, while nothing is, the oldest message that came back. */
export function currentDraft(chatId: number): Omit<Unsent, "key"> & { key?: string } {
  const text = readDraft(textKey(chatId)) ?? ""
  const back = text ? undefined : getUnsent(chatId).find(({ edited }) => edited === undefined)
  return back ?? { text, reply: getDraftReply(chatId) ?? undefined, topic: getDraftTopic(chatId) }
}

export const getDraft = (chatId: number): string => currentDraft(chatId).text

/** Kept as typed; a blank text removes it. */
export function setDraft(chatId: number, text: string): void {
  layEditsAside(chatId)
  writeDraft(textKey(chatId), text.trim() ? text : null)
}

/** Another text takes the field; this one comes back after it. */
export function layDraftAside(chatId: number, sendId: string): void {
  const text = readDraft(textKey(chatId))
  if (text)
    putUnsent(chatId, { key: sendId, text, reply: getDraftReply(chatId) ?? undefined, topic: getDraftTopic(chatId) })
  setDraft(chatId, "")
}

/** The chat whose draft another part has written: its field, if it is open, shows it. */
const writers = new Set<(chatId: number) => void>()
export function onDraftWritten(listener: (chatId: number) => void): () => void {
  writers.add(listener)
  return () => void writers.delete(listener)
}

/** Calls back when another tab has written on the draft, or has sent it. */
export const onDraftElsewhere = (chatId: number, listener: (old: string, now: string) => void) =>
  onChangedElsewhere(textKey(chatId), listener)

/** The text takes the field. What was typed there comes back once it is sent. */
export function takeField(chatId: number, text: string, sendId: string): void {
  layDraftAside(chatId, sendId)
  setDraft(chatId, text)
  setDraftReply(chatId, null)
  for (const listener of writers) listener(chatId)
}

/** Below what is typed there already. */
export function addToDraft(chatId: number, text: string): void {
  const { key, text: typed } = currentDraft(chatId)
  setDraft(chatId, typed ? `${typed}\n${text}` : text)
  if (key) dropUnsent(chatId, key)
}

/** Id of the message that the draft answers. */
export const getDraftReply = (chatId: number): number | null => Number(readDraft(replyKey(chatId))) || null

/** A message that the server doesn't have yet is not kept. */
export const setDraftReply = (chatId: number, id: unknown) =>
  writeDraft(replyKey(chatId), typeof id === "number" ? String(id) : null)

/** Where the draft was begun, in a group with topics. */
const getDraftTopic = (chatId: number): number | undefined => Number(readDraft(topicKey(chatId))) || undefined

export const setDraftTopic = (chatId: number, topic: number | undefined) =>
  writeDraft(topicKey(chatId), topic ? String(topic) : null)

/** Who may read what the message field holds. */
export function getDraftAccess(chatId: number): NextAccess | null {
  try {
    return JSON.parse(readDraft(accessKey(chatId)) || "null") as NextAccess | null
  } catch {
    return null
  }
}

export const setDraftAccess = (chatId: number, access: NextAccess | null) =>
  writeDraft(accessKey(chatId), access && JSON.stringify(access))
