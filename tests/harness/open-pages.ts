/*
 * Stands in for pages by talking to the service over HTTP and sockets. A person is registered
 * first, and their token then opens any number of tabs. Each tab records the events that match the
 * given pattern, and all sockets share one list so that they can be closed together.
 */
import { io, type Socket } from "socket.io-client"
import { newPerson } from "./people.ts"
import type { TestService } from "./service.ts"

/** People with open pages, without a browser: a page's connection may go and come back, its name stays. */
export function openPages(service: TestService, events: RegExp) {
  const sockets: Socket[] = []

  async function openTab(token: string, tab: string) {
    const heard: { event: string; payload: unknown }[] = []
    const socket = io(service.origin, { auth: { token, tab }, forceNew: true, reconnectionDelay: 50 })
    sockets.push(socket)
    socket.onAny((event, payload) => events.test(event) && heard.push({ event, payload }))
    await new Promise<void>((done) => socket.once("connect", done))
    // A round trip: events that the service sent on this socket before its acknowledgement have
    // been recorded by the time it arrives.
    const settled = () => socket.emitWithAck("ice:get", null)
    return {
      socket,
      send: (event: string, data: object) => socket.emitWithAck(event, data),
      /** What the service has told this page since the last look. */
      async hears() {
        await settled()
        // Empties the record, so a later `last` finds only what came after this look.
        return heard.splice(0).map(({ event }) => event)
      },
      async last<T>(name: string) {
        await settled()
        return heard.findLast(({ event }) => event === name)?.payload as T
      },
    }
  }

  return {
    async person() {
      const { user, tokens } = await newPerson(service.origin)
      const headers = { Authorization: `Bearer ${tokens.access_token}`, "Content-Type": "application/json" }
      const call = async <T>(path: string, body?: object, method = body ? "POST" : "GET"): Promise<T> =>
        (await fetch(service.origin + path, { headers, method, body: JSON.stringify(body) })).json() as Promise<T>
      // The same name gives the same `tab` value again, while the id keeps two people's tabs
      // apart.
      return { id: user.id, call, tokens, tab: (name: string) => openTab(tokens.access_token, `${user.id} ${name}`) }
    },
    closeAll() {
      for (const socket of sockets.splice(0)) socket.disconnect()
    },
  }
}
