/*
 * Handles two socket events for a live location that a message carries in its meta. Both go
 * through one check that the caller sent the message and that its time is not over, then change
 * the stored message, save it and announce the change to the chat. The message itself holds the
 * state, so nothing has to run when the time ends.
 */
import { Failure, forbidden } from "../base/failure.ts"
import { isSealed } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import type { SocketCall } from "../base/sockets.ts"
import { stopBroadcast } from "./broadcasts.ts"
import { announce, checkMayWrite, openMessage } from "./chat-ops.ts"
import { chatStore } from "./chat-store.ts"

/** Live locations: sealed positions for one message, until its time is over or the sender stops. */
export function live(app: Service) {
  const { sockets, clock } = app
  const store = chatStore(app)

  const openLive = ({ user, data }: SocketCall) => {
    const entry = openMessage(app, user.id, data.message_id)
    const { meta, sender_id } = entry.message
    if (sender_id !== user.id || !meta.live) throw forbidden()
    // Stamps are compared as strings. A missing `until` becomes "" and counts as over, and so does
    // one equal to the present moment.
    if (meta.live.stopped || (meta.live.until ?? "") <= clock.stamp()) throw new Failure(410, "Трансляция закончилась")
    return { ...entry, live: meta.live }
  }

  sockets.on("live:loc", (call) => {
    const { data } = call.data
    try {
      const entry = openLive(call)
      const { chat, message } = entry
      checkMayWrite(app, entry)
      if (!isSealed(data)) return
      const at = clock.now()
      // Each position replaces the one before, so the message keeps no track of the way.
      message.live_last = { data, at }
      store.saveMessage(message)
      announce(app, chat, "live:loc", () => ({ chat_id: chat.id, message_id: message.id, data, at }))
    } catch (error) {
      if (!(error instanceof Failure)) throw error
      // The device would go on measuring and sending positions that nobody takes.
      const refused = { message_id: Number(call.data.message_id) }
      sockets.sendTo(call.user.id, "live:error", () => refused, { onlySession: call.session.id })
    }
  })

  sockets.on("live:stop", (call) => {
    // Without a message id the stop is about a broadcast and never reaches `openLive`.
    if (call.data.message_id === undefined) return stopBroadcast(app, call)
    const { chat, message, live } = openLive(call)
    const until = clock.stamp()
    // `stopped` makes `openLive` refuse later positions and a second stop with 410.
    message.meta = { ...message.meta, live: { ...live, until, stopped: true } }
    store.saveMessage(message)
    announce(app, chat, "live:stop", () => ({ chat_id: chat.id, message_id: message.id, until }))
  })
}
