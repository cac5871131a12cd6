/*
 * Follows the broadcast of one chat through the session's live events and gives its latest state,
 * or null.
 */
import type { LiveState } from "@contract/broadcasts.ts"
import type { Chat } from "@contract/chat.ts"
import { useEffect, useState } from "react"
import { useApp, useAppStore } from "@/core/session/use-app.ts"

/** The broadcast that runs in the chat. */
export function useLive({ id, type }: Chat): LiveState | null {
  const app = useAppStore()
  const connected = useApp((state) => state.connected)
  const [live, setLive] = useState<LiveState | null>(null)
  const canBeLive = type === "channel" || type === "group"
  // This effect stands before the one that sends "live:peek", so the listeners are in place when
  // the answer comes.
  useEffect(() => {
    if (!canBeLive) return
    const { on } = app.getState()
    const stops = [
      on("live:state", (event) => {
        if (event.chat_id === id) setLive(event.live ? event : null)
      }),
      on("live:viewers", ({ chat_id, viewers }) => {
        // A viewer count only updates a known broadcast; with none it leaves null.
        if (chat_id === id) setLive((old) => old && { ...old, viewers })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, id, canBeLive])
  // Again with every new connection: it may have begun or ended meanwhile.
  useEffect(() => {
    if (canBeLive && connected) app.getState().emit("live:peek", { chat_id: id })
  }, [app, id, canBeLive, connected])
  return live
}
