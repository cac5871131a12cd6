import type { SocketEvents } from "../../contract/events.ts"
import { shared } from "../base/service.ts"
import { tabOf } from "../base/sockets.ts"

const KEPT_MS = 60_000
const MOST_KEPT = 200

interface Waiting {
  at: number
  event: string
  payload: unknown
}

/**
 * Events for one open page. What comes while its connection is away waits for the next one: a lost answer or end would
 * leave a call hanging.
 */
export const createTabLine = shared(({ sockets, clock }) => {
  const waiting = new Map<string, Waiting[]>()

  sockets.onConnect(({ user, socket }) => {
    const key = `${user.id}:${tabOf(socket)}`
    for (const { at, event, payload } of waiting.get(key) ?? []) {
      if (clock.now() - at < KEPT_MS) socket.emit(event, payload)
    }
    waiting.delete(key)
  })
  clock.everySecond(() => {
    for (const [key, events] of waiting) if (clock.now() - events.at(-1)!.at >= KEPT_MS) waiting.delete(key)
  })

  return {
    send<Name extends keyof SocketEvents>(userId: number, tab: string, event: Name, payload: SocketEvents[Name]) {
      if (sockets.socketsOf(userId).some((socket) => tabOf(socket) === tab)) {
        return sockets.sendTo(userId, event, () => payload, { onlyTab: tab })
      }
      const key = `${userId}:${tab}`
      const events = [...(waiting.get(key) ?? []), { at: clock.now(), event, payload }]
      waiting.set(key, events.slice(-MOST_KEPT))
    },
  }
})
