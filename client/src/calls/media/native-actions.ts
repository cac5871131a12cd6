import { readKey, writeKey } from "@/core/base/storage.ts"
import { listen } from "@/core/base/window-events.ts"

const NAMES = { accept: "vm:accept-call", decline: "vm:decline-call" } as const
type NativeAction = keyof typeof NAMES

/** An answer that nobody's call takes within this time was for one that is over. */
const HELD_MS = 45_000

/**
 * "Answer" and "decline" pressed on a call screen of the system, perhaps before the page knew of the call. Each belongs
 * to its chat and its call: the next one, whoever that is, must not find the microphone on.
 */
export function createNativeActions(isMine: (chatId: number) => boolean, onAction: (chatId: number) => void) {
  let held: { action: NativeAction; chatId: number; until: number } | null = null

  const take = (action: NativeAction, value: unknown) => {
    const chatId = Number(value)
    if (!value || Number.isNaN(chatId) || !isMine(chatId)) return false
    for (const name of Object.values(NAMES)) writeKey(name, null, "sessionStorage")
    held = { action, chatId, until: Date.now() + HELD_MS }
    onAction(chatId)
    return true
  }
  const stops = (["accept", "decline"] as const).map((action) =>
    listen(NAMES[action], (chatId) => void take(action, chatId)),
  )
  return {
    /** What was pressed before the engine ran. */
    readStored() {
      const read = (action: NativeAction) => take(action, readKey(NAMES[action], "sessionStorage"))
      void (read("accept") || read("decline"))
    },
    hold(action: NativeAction, chatId: number) {
      held = { action, chatId, until: Date.now() + HELD_MS }
    },
    holds: (chatId: number) => (held?.chatId === chatId && Date.now() < held.until ? held.action : null),
    /** Without a chat: whatever it was for. */
    forget(chatId = held?.chatId) {
      if (held?.chatId === chatId) held = null
    },
    stop() {
      for (const stop of stops) stop()
    },
  }
}
