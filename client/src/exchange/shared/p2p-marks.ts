import type { ServerTime } from "@contract/common.ts"
import type { P2POrder, P2POverview } from "@contract/p2p.ts"
import { useEffect, useReducer } from "react"
import { serverMs } from "@/core/base/dates.ts"
import { dropKeys, readJson, writeKey } from "@/core/base/storage.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"
import { getAccountId } from "@/core/net/session.ts"
import { resumePresses } from "./paid-presses.ts"
import { useOverview } from "./use-overview.ts"

// Up to when the person has seen what happened in each of their deals.

export type SeenMap = Record<string, ServerTime>
type Time = ServerTime | null | undefined
type Lists = Pick<P2POverview, "orders" | "buys">

export const orderTimeMs = serverMs

const seenKey = () => {
  const id = getAccountId()
  return id === null ? null : `vm-p2p-seen-${id}`
}

/** The marks that the service is known to have, by order id. */
const onServer = new Map<number, ServerTime>()
const onTheWay = new Set<number>()
onAccountWipe(() => {
  onServer.clear()
  dropKeys(/^vm-p2p-seen-/)
})

export function getDealSeenMap(): SeenMap {
  const key = seenKey()
  const map = key && readJson<SeenMap>(key)
  return map && typeof map === "object" ? map : {}
}

const isLater = (a: Time, b: Time) => orderTimeMs(a) > orderTimeMs(b)

async function tellServer(id: number, at: ServerTime) {
  if (onTheWay.has(id) || !isLater(at, onServer.get(id))) return
  onTheWay.add(id)
  try {
    await api(`/api/p2p/orders/${id}/seen`, { method: "POST", body: { at } })
    if (isLater(at, onServer.get(id))) onServer.set(id, at)
  } catch {
    // A mark that didn't arrive is sent again with the next one, or with the next overview.
  } finally {
    onTheWay.delete(id)
  }
}

/** The person has seen the deal as it was then; returns all marks. */
export function markDealSeen(id: number, at: Time): SeenMap {
  const map = getDealSeenMap()
  if (!at) return map
  void tellServer(id, at)
  if (!isLater(at, map[id])) return map
  const next = { ...map, [id]: at }
  const key = seenKey()
  if (key) writeKey(key, JSON.stringify(next))
  raise("vm:p2p-seen", { id })
  return next
}

/** Marks travel both ways: what was seen on another device is seen here too. */
export function syncDealSeen({ orders, buys }: Lists): void {
  const map = getDealSeenMap()
  for (const { id, seen_at } of [...orders, ...buys]) {
    if (seen_at && isLater(seen_at, onServer.get(id))) onServer.set(id, seen_at)
    const own = map[id]
    if (own && isLater(own, seen_at)) void tellServer(id, own)
  }
}

/** Somebody else, or the service, has said something since the person looked. */
export function isDealUnseen({ id, last_message: last, seen_at }: P2POrder, map: SeenMap): boolean {
  return Boolean(last && !last.mine && isLater(last.at, map[id]) && isLater(last.at, seen_at))
}

const countUnseen = (orders: P2POrder[]) => {
  const map = getDealSeenMap()
  return orders.filter((order) => isDealUnseen(order, map)).length
}

/** Own sales with something new in them. */
export const countP2pUnread = (overview: Lists | undefined) => countUnseen(overview?.orders ?? [])
/** The same for all deals. */
export const countP2pNew = (overview: Lists | undefined) =>
  overview ? countUnseen([...overview.orders, ...overview.buys]) : 0

/** Draws anew when a mark has moved. */
export function useSeenMap(): SeenMap {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  useEffect(() => listen("vm:p2p-seen", redraw), [])
  return getDealSeenMap()
}

const EVERY_MS = 60_000
const EVENTS = ["p2p:order", "p2p:message", "p2p:notice"]

/** The badge of the wallet. */
export function useP2pNew(): number {
  const { data } = useOverview({ on: EVENTS, every: EVERY_MS })
  useEffect(() => {
    if (data) syncDealSeen(data)
  }, [data])
  useEffect(resumePresses, [])
  useSeenMap()
  return countP2pNew(data)
}
