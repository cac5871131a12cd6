import { listen } from "@/core/base/window-events.ts"

interface Surroundings {
  /**
   * "back": there was none. "other": the phone has changed to another one. "perhaps": browsers also say that it changed
   * when only their guess of its speed did.
   */
  onNetwork(news: "back" | "other" | "perhaps"): void
  /** The connection to the service stands again: what was said meanwhile may be lost. */
  onSocket(): void
  /** The page goes for good. */
  onPageGone(): void
  /** Pressed on the phone's own call screen. */
  onSystemHangup(chatId: string): void
  /** A push tells that a call rings no more. False: the phone goes on ringing, for another one. */
  onRingEnded(told: Record<string, unknown>): boolean
  onSessionOver(): void
}

/** What happens to a call from outside: to its page, its phone and its network. Returns what ends the watch. */
export function watchSurroundings(host: Surroundings): () => void {
  const page = new AbortController()
  const { signal } = page
  const { connection } = navigator as { connection?: EventTarget }
  window.addEventListener("online", () => host.onNetwork("back"), { signal })
  connection?.addEventListener("change", () => host.onNetwork("perhaps"), { signal })
  window.addEventListener("pagehide", ({ persisted }) => void (persisted || host.onPageGone()), { signal })
  const stops = [
    listen("vm:net-changed", ({ type }) => void (type !== "none" && host.onNetwork("other"))),
    listen("vm:socket-connect", host.onSocket),
    listen("vm:callkit-hangup", (chatId) => host.onSystemHangup(String(chatId))),
    listen("vm:call-end-push", (told, event) => void (host.onRingEnded(told) || event.preventDefault())),
    listen("vm:session-over", host.onSessionOver),
  ]
  return () => {
    page.abort()
    for (const stop of stops) stop()
  }
}
