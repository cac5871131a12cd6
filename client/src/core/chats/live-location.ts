import type { ServerTime } from "@contract/common.ts"
import type { ClientEvents } from "@contract/events.ts"
import { parseServerTime } from "../base/dates.ts"
import { readJson, writeKey } from "../base/storage.ts"
import { listen } from "../base/window-events.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { type ChatKey, encryptPayload } from "../vault/chat-keys.ts"

const KEY = "vm_live_shares"
const PERIOD_MS = 15_000

interface Share {
  chat_id: number
  message_id: number
  until: ServerTime
}

interface LiveSharer {
  userId: number
  /** False without a connection: a position held back until there is one would be an old one. */
  emit<K extends keyof ClientEvents>(event: K, payload: ClientEvents[K]): boolean
  getKey(chatId: number): Promise<ChatKey | null>
}

let shares: Share[] = []
/** Messages whose end the server has not been told yet. */
const ended = new Set<number>()
let sharer: LiveSharer | null = null
let timer: ReturnType<typeof setTimeout> | undefined
const listeners = new Set<() => void>()

function setShares(next: Share[]) {
  if (next.length === shares.length && next.every((share, index) => share === shares[index])) return
  shares = next
  // A phone may end the page at any time; the promise to send until the given time holds all the same.
  writeKey(KEY, sharer && next.length > 0 ? JSON.stringify({ uid: sharer.userId, shares: next }) : null)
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
  for (const share of shares) {
    const key = await to.getKey(share.chat_id).catch(() => null)
    // The person may have stopped it while the key was fetched.
    if (!key || sharer !== to || !shares.includes(share)) continue
    to.emit("live:loc", { message_id: share.message_id, data: encryptPayload(key, payload) })
  }
}

function plan(ms = PERIOD_MS) {
  clearTimeout(timer)
  const running = sharer
  if (!running || shares.length === 0) return
  timer = setTimeout(async () => {
    setShares(shares.filter(({ until }) => (parseServerTime(until)?.getTime() ?? 0) > Date.now()))
    // Without a position now there may be one next time.
    if (shares.length > 0) await sendPosition(running).catch(() => {})
    if (sharer === running) plan()
  }, ms)
}

/** From now on this device sends its position for that message, until the time is over. */
export function startLiveLocation(chatId: number, messageId: number, until: ServerTime): void {
  const others = shares.filter(({ message_id }) => message_id !== messageId)
  setShares([...others, { chat_id: chatId, message_id: messageId, until }])
  plan()
}

function tellEnded() {
  for (const message_id of ended) if (sharer?.emit("live:stop", { message_id })) ended.delete(message_id)
}

/** Ends the sharing for everybody, also when another device sends; quiet: the server knows already. */
export function stopLiveLocation(messageId: number, { quiet = false } = {}): void {
  setShares(shares.filter(({ message_id }) => message_id !== messageId))
  if (quiet) return
  ended.add(messageId)
  tellEnded()
}

export const isSharingLiveHere = (messageId: number) => shares.some(({ message_id }) => message_id === messageId)

/** The listener runs when the set of messages this device shares changes. */
export function subscribeLiveSharing(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Run by the session store while someone is signed in. */
export function runLiveSharer(next: LiveSharer): () => void {
  sharer = next
  const takeStored = () => {
    const stored = readJson<{ uid?: number; shares?: Share[] }>(KEY)
    if (!stored || stored.uid === next.userId) setShares(stored?.shares ?? [])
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

onAccountWipe(() => {
  ended.clear()
  setShares([])
})
