import { formatDay, parseServerTime, startOfToday } from "@/core/base/dates.ts"
import type { MessageId } from "../../model/open-screen.ts"
import { type ChatMessage, hasServerId, messageKey } from "../../shared/message.ts"

/** One row of the list: a message, or an album as its first part with all of them. */
export interface ListEntry {
  key: string
  message: ChatMessage
  /** The day that begins here. */
  day: string | null
  /** The unread messages begin here. */
  unread: boolean
  /** Opens and closes a run of one sender. */
  first: boolean
  last: boolean
  delivered: boolean
}

interface EntryOptions {
  /** Highest id that reached the other side. */
  deliveredId: number
  /** The first unread message at the opening. */
  anchor: MessageId | null
}

const RUN_MS = 300_000

interface Moment {
  at: number
  /** Number of the day on this device's calendar. */
  day: number
}

/** As this device's calendar had them when the list was last drawn: tomorrow and in another time zone they are others. */
let calendar = { today: 0, moments: new WeakMap<ChatMessage, Moment>(), dayNames: new Map<number, string>() }

function openCalendar() {
  const today = startOfToday()
  if (calendar.today !== today) calendar = { today, moments: new WeakMap(), dayNames: new Map() }
}

function momentOf(message: ChatMessage): Moment {
  let moment = calendar.moments.get(message)
  if (!moment) {
    const date = parseServerTime(message.created_at)
    const at = date?.getTime() ?? 0
    moment = { at, day: date ? Math.floor((at - date.getTimezoneOffset() * 60_000) / 86_400_000) : 0 }
    calendar.moments.set(message, moment)
  }
  return moment
}

/** The platform's formatter is too slow for every day of a long chat. */
function dayName(message: ChatMessage): string {
  const { day } = momentOf(message)
  const name = calendar.dayNames.get(day) ?? formatDay(message.created_at)
  calendar.dayNames.set(day, name)
  return name
}

const canJoinAlbum = ({ payload: { t } }: ChatMessage) => t === "image" || t === "video" || t === "locked"
const place = ({ meta }: ChatMessage) => meta.album_i ?? 0

const sameItems = <T>(a: readonly T[], b: readonly T[]) =>
  a.length === b.length && a.every((item, index) => item === b[index])

const albums = new WeakMap<ChatMessage, { parts: ChatMessage[]; album: ChatMessage }>()

/** The same parts give the same album: its row isn't drawn anew. */
function joinAlbum(parts: ChatMessage[]): ChatMessage {
  const known = albums.get(parts[0]!)
  if (known && sameItems(known.parts, parts)) return known.album
  const albumItems = [...parts].sort((a, b) => place(a) - place(b))
  const counts = albumItems.map(({ views }) => views).filter((views) => views !== undefined)
  // It stands where its first part came, and has the time of that place.
  const { created_at } = parts[0]!
  const album = { ...albumItems[0]!, created_at, albumItems, ...(counts.length && { views: Math.max(...counts) }) }
  albums.set(parts[0]!, { parts, album })
  return album
}

interface Row {
  /** Stays when the server's message takes the place of the copy that was shown before. */
  key: string
  message: ChatMessage
}
interface AlbumRow extends Row {
  parts: ChatMessage[]
}

/** Others may write while an album is uploading: it stands where it began. One that goes on much later begins anew. */
function gather(messages: readonly ChatMessage[]): Row[] {
  openCalendar()
  const rows: Row[] = []
  const albumRows: AlbumRow[] = []
  const begun = new Map<string, AlbumRow>()
  for (const message of messages) {
    const row: Row = { key: messageKey(message), message }
    const { album } = message.meta
    if (album && canJoinAlbum(message)) {
      const name = `${message.sender_id}:${album}`
      const known = begun.get(name)
      if (known && (known === rows.at(-1) || momentOf(message).at - momentOf(known.parts.at(-1)!).at < RUN_MS)) {
        known.parts.push(message)
        continue
      }
      const albumRow = Object.assign(row, { parts: [message] })
      albumRows.push(albumRow)
      begun.set(name, albumRow)
    }
    rows.push(row)
  }
  for (const row of albumRows) if (row.parts.length > 1) row.message = joinAlbum(row.parts)
  return rows
}

/** What the rows show: an album is one message. */
export const rowMessages = (messages: readonly ChatMessage[]): ChatMessage[] =>
  gather(messages).map(({ message }) => message)

const standsAlone = ({ type, meta }: ChatMessage) => type === "system" || Boolean(meta.call)

function isRun(a: ChatMessage, b: ChatMessage): boolean {
  if (a.sender_id !== b.sender_id || standsAlone(a) || standsAlone(b)) return false
  const [before, after] = [momentOf(a), momentOf(b)]
  return before.day === after.day && after.at - before.at < RUN_MS
}

/** An album stands for all of its parts. */
const stands = (message: ChatMessage, id: MessageId | null): boolean =>
  message.id === id || Boolean(message.albumItems?.some((item) => item.id === id))

export const holds = ({ message }: ListEntry, id: MessageId | null): boolean => stands(message, id)

/** Entries that didn't change stay the same objects. */
export function listEntries(
  messages: readonly ChatMessage[],
  { deliveredId, anchor }: EntryOptions,
  old: readonly ListEntry[] = [],
): ListEntry[] {
  const known = new Map(old.map((entry) => [entry.key, entry]))
  const rows = gather(messages)
  let joined = false
  return rows.map(({ key, message }, index) => {
    const before = rows[index - 1]?.message
    const after = rows[index + 1]?.message
    const newDay = !before || momentOf(before).day !== momentOf(message).day
    const first = !joined
    joined = after !== undefined && !stands(after, anchor) && isRun(message, after)
    const entry: ListEntry = {
      key,
      message,
      day: newDay ? dayName(message) : null,
      unread: stands(message, anchor),
      first,
      last: !joined,
      delivered: hasServerId(message) && message.id <= deliveredId,
    }
    const same = known.get(key)
    return same && sameEntry(same, entry) ? same : entry
  })
}

const sameEntry = (a: ListEntry, b: ListEntry) =>
  a.message === b.message &&
  a.day === b.day &&
  a.unread === b.unread &&
  a.first === b.first &&
  a.last === b.last &&
  a.delivered === b.delivered

/** Neighbouring entries that are drawn together. */
export interface ListBlock {
  id: number
  entries: ListEntry[]
}

const BLOCK_SIZE = 50

/**
 * Every entry stays in the block it was in, wherever messages come and go: a row that changes its block is drawn anew,
 * with all its pictures.
 */
export function listBlocks(entries: readonly ListEntry[], old: readonly ListBlock[] = []): ListBlock[] {
  const homes = new Map<string, number>()
  const known = new Map<number, ListBlock>()
  let lastId = 0
  for (const block of old) {
    known.set(block.id, block)
    lastId = Math.max(lastId, block.id)
    for (const { key } of block.entries) homes.set(key, block.id)
  }

  const blocks: ListBlock[] = []
  const used = new Set<number>()
  let block: ListBlock | undefined
  entries.forEach((entry, index) => {
    let id = homes.get(entry.key)
    if (id === undefined || (id !== block?.id && used.has(id))) {
      const next = entries[index + 1]
      const fits = block && (block.entries.length < BLOCK_SIZE || (next && homes.get(next.key) === block.id))
      id = fits ? block!.id : ++lastId
    }
    if (id !== block?.id) {
      block = { id, entries: [] }
      used.add(id)
      blocks.push(block)
    }
    block.entries.push(entry)
  })
  return blocks.map((block) => {
    const same = known.get(block.id)
    return same && sameItems(same.entries, block.entries) ? same : block
  })
}
