import type { LivePrivate } from "@contract/broadcasts.ts"
import { useCallback, useEffect, useEffectEvent, useRef, useState } from "react"
import { useAppStore } from "@/core/session/use-app.ts"
import { onThisClock } from "./live-protocol.ts"

/** A viewer's time alone with the host, for either of them. `onEnded`: the service has told of its end. */
export function usePrivate(chatId: number, onEnded: (over: LivePrivate, reason: string) => void) {
  const app = useAppStore()
  const [talk, setTalk] = useState<LivePrivate | null>(null)
  /** What was told or asked last counts: a slower answer to an older question must not undo it. */
  const latest = useRef(0)
  const tellEnd = useEffectEvent(onEnded)

  useEffect(
    () =>
      app.getState().on("live:private", ({ action, reason = "", private: next }) => {
        if (next.chat_id !== chatId) return
        latest.current++
        setTalk(action === "ended" ? null : onThisClock(next))
        if (action === "ended") tellEnd(next, reason)
      }),
    [app, chatId],
  )

  const showAnswer = useCallback(async (request: Promise<LivePrivate | null>) => {
    const turn = ++latest.current
    const next = await request
    if (turn === latest.current) setTalk(!next || next.status === "ended" ? null : onThisClock(next))
  }, [])
  return { talk, showAnswer }
}
