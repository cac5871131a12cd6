import type { ServerTime } from "@contract/common.ts"
import type { ClientEvents } from "@contract/events.ts"
import { serverMs } from "../base/dates.ts"
import { sameData } from "../base/same-data.ts"
import { readJson, writeKey } from "../base/storage.ts"
import { listen } from "../base/window-events.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { type ChatKey, encryptPayload } from "../vault/chat-keys.ts"
import type { SocketActions } from "./app-store.ts"

const KEY = "vm_live_shares"
const PERIOD_MS = 15_000

interface Share {
  chat_id: number
  message_id: number
  until: ServerTime
}

interface Kept {
  shares: Share[]
  /** Messages whose end the server has not confirmed yet: until then another device may go on sending. */
  ended: number[]
}

interface LiveSharer {
  userId: number
  /** False without a connection: a position held back until there is one would be an old one. */
  emit<K extends keyof ClientEvents>(event: K, payload: ClientEvents[K]): boolean
  request: SocketActions["request"]
  getKey(chatId: number): Promise<ChatKey | null>
}

const NOTHING: Kept = { shares: [], ended: [] }
let kept = NOTHING
let sharer: LiveSharer | null = null
let timer: ReturnType<typeof setTimeout> | undefined
const listeners = new Set<() => void>()

function keep(change: Partial<Kept>) {
  const next = { ...kept, ...change }
  if (sameData(next, kept)) return
  kept = next
  // A phone may end the page at any time; what was promised, to send until the given time or to stop, holds all the same.
  const stored = sharer && !sameData(next, NOTHING) ? JSON.stringify({ uid: sharer.userId, ...next }) : null
  writeKey(KEY, stored)
  for (const listener of [...listeners]) listener()
}

const readPosition = () =>
  new Promise<GeolocationPosition>((resolve, reject) => {
    const options = { enableHighAccuracy: true, maximumAge: PERIOD_MS, timeout: 2 * PERIOD_MS }
    navigator.geolocation.getCurrentPosition(resolve, reject, options)
  })

async function sendPosition(to: LiveSharer) {
  const { coords, timestamp } = await readPosition()
  const payload = { lat: coords.latitude, lon: coords.longitude, acc: coords.accuracy, at: timestamp }
  for (const share of kept.shares) {
    const key = await to.getKey(share.chat_id).catch(() => null)
    // The person may have stopped it while the key was fetched.
    if (!key || sharer !== to || !kept.shares.includes(share)) continue
    to.emit("live:loc", { message_id: share.message_id, data: encryptPayload(key, payload) })
  }
}

function plan(ms = PERIOD_MS) {
  clearTimeout(timer)
  const running = sharer
  if (!running || kept.shares.length === 0) return
  timer = setTimeout(async () => {
    keep({ shares: kept.shares.filter(({ until }) => serverMs(until) > Date.now()) })
    // Without a position now there may be one next time.
    if (kept.shares.length > 0) await sendPosition(running).catch(() => {})
    if (sharer === running) plan()
  }, ms)
}

/** From now on this device sends its position for that message, until the time is over. */
export function startLiveLocation(chatId: number, messageId: number, until: ServerTime): void {
  const others = kept.shares.filter(({ message_id }) => message_id !== messageId)
  keep({ shares: [...others, { chat_id: chatId, message_id: messageId, until }] })
  plan()
}

function tellEnded() {
  for (const id of kept.ended) {
    const confirm = () => keep({ ended: kept.ended.filter((other) => other !== id) })
    // Without an answer it is told again by the next connection.
    sharer?.request("live:stop", { message_id: id }).then(confirm, () => {})
  }
}

/** Ends the sharing for everybody, also when another device sends; quiet: the server knows already. */
export function stopLiveLocation(messageId: number, { quiet = false } = {}): void {
  const shares = kept.shares.filter(({ message_id }) => message_id !== messageId)
  keep({ shares, ended: quiet ? kept.ended : [...new Set([...kept.ended, messageId])] })
  if (!quiet) tellEnded()
}

/** The chat is gone: without its key nothing can be sent, and this device would be measured for hours all the same. */
export function stopLiveLocationsIn(chatId: number): void {
  for (const { chat_id, message_id } of kept.shares) if (chat_id === chatId) stopLiveLocation(message_id)
}

export const isSharingLiveHere = (messageId: number) => kept.shares.some(({ message_id }) => message_id === messageId)

/** The listener runs when the set of messages this device shares changes. */
export function subscribeLiveSharing(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Run by the session store while someone is signed in. */
export function runLiveSharer(next: LiveSharer): () => void {
  sharer = next
  const takeStored = () => {
    const stored = readJson<Partial<Kept> & { uid?: number }>(KEY)
    if (!stored || stored.uid === next.userId) keep({ shares: stored?.shares ?? [], ended: stored?.ended ?? [] })
  }
  takeStored()
  // What another tab has ended must not go on here, and what it has begun goes on when it is closed.
  const onStorage = ({ key }: StorageEvent) => {
    if (key !== KEY) return
    takeStored()
    plan()
  }
  window.addEventListener("storage", onStorage)
  const off = listen("vm:socket-connect", () => {
    tellEnded()
    // After a restart or a break the others have been looking at an old place.
    plan(0)
  })
  return () => {
    off()
    window.removeEventListener("storage", onStorage)
    if (sharer !== next) return
    clearTimeout(timer)
    sharer = null
  }
}

onAccountWipe(() => keep(NOTHING))
