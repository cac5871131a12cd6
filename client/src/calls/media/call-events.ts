import type { SocketActions } from "@/core/chats/app-store.ts"

/** Lets an engine hear what the service tells. */
export function hearCalls<E>(on: SocketActions["on"], handlers: { [K in keyof E]?: (payload: E[K]) => void }) {
  const byName = handlers as Record<string, (payload: never) => void>
  return {
    stops: Object.entries(byName).map(([event, handler]) => on(event, handler)),
    /** What came before the engine was loaded. */
    take: (event: string, payload: unknown) => byName[event]?.(payload as never),
  }
}
