import type { SocketEvents } from "@contract/events.ts"
import type { AppStore, TypingMap } from "./app-store.ts"

/** Who types tells it with every key, and after a short pause that it is over. */
const LONGEST_SILENCE_MS = 6000

function changeTyping(map: TypingMap, { chat_id, user_id, display_name, typing }: SocketEvents["typing"]): TypingMap {
  const { [user_id]: _, ...others } = map[chat_id] ?? {}
  return { ...map, [chat_id]: typing ? { ...others, [user_id]: display_name } : others }
}

/** Who is typing where. The word of the end may never come: the other's connection, or this one, can break before. */
export function createTypingMarks({ setState }: Pick<AppStore, "setState">) {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  function take(event: SocketEvents["typing"]) {
    const who = `${event.chat_id}:${event.user_id}`
    clearTimeout(timers.get(who))
    timers.delete(who)
    if (event.typing) timers.set(who, setTimeout(take, LONGEST_SILENCE_MS, { ...event, typing: false }))
    setState(({ typingMap }) => ({ typingMap: changeTyping(typingMap, event) }))
  }

  return {
    take,
    forget() {
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
      setState({ typingMap: {} })
    },
  }
}
