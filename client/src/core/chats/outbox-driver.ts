import { listen } from "../base/window-events.ts"
import type { AppStore } from "./app-store.ts"
import { loadConversation } from "./conversation-loader.ts"

const FIRST_MS = 2500
const PERIOD_MS = 30_000

/** Sends what waits on this device: soon after the start, every half a minute and whenever the network is back. */
export function driveOutbox(app: AppStore): () => void {
  let stopped = false

  const flush = async () => {
    if (!navigator.onLine) return
    const conversation = await loadConversation()
    // Signed out while the code was loading: these messages must not go out under the next account.
    if (!stopped) await Promise.all([conversation.flushOutbox(), conversation.sendLateMoney(app)])
  }
  const run = () => void flush().catch(() => {})

  const first = setTimeout(run, FIRST_MS)
  const period = setInterval(run, PERIOD_MS)
  const offs = [
    listen("vm:socket-connect", run),
    app.subscribe(({ chats }, old) => {
      if (chats === old.chats) return
      const left = new Set(chats.map(({ id }) => id))
      for (const { id } of old.chats) {
        if (!left.has(id))
          loadConversation()
            .then((conversation) => conversation.forgetSends(id))
            .catch(() => {})
      }
    }),
  ]
  // A short break can leave the socket standing.
  window.addEventListener("online", run)
  return () => {
    stopped = true
    clearTimeout(first)
    clearInterval(period)
    for (const off of offs) off()
    window.removeEventListener("online", run)
  }
}
