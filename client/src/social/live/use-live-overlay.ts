/*
 * Turns the live events of one chat into state for drawing: floating emoji, comment lines, the
 * number of viewers and tips. Events of other chats are dropped by their id. Tips also become
 * comment lines, and timers take away floats and the latest tip. When the chat changes or the
 * component unmounts, the listeners and timers go together.
 */
import type { LiveComment, LiveTip } from "@contract/broadcasts.ts"
import { useEffect, useState } from "react"
import { useAppStore } from "@/core/session/use-app.ts"

const FLOAT_MS = 2600
const TIP_MS = 5000
/**
 * How many old entries stay when one is added, so the lists grow to 31 floats and 41 lines.
 */
const FLOATS = 30
const COMMENTS = 40

interface Float {
  id: string
  emoji: string
  /** Percent from the left. */
  x: number
}
/** A line below the picture; a tip's has an amount. */
type FeedLine = LiveComment & { key: string; amount?: number }

interface Tips {
  total: number
  top: NonNullable<LiveTip["top"]>
  /** Pops up for a moment. */
  last: LiveTip | null
}

const newKey = () => Math.random().toString(36).slice(2)

/** What is said, felt and given around a broadcast. */
export function useLiveOverlay(chatId: number) {
  const app = useAppStore()
  const [floats, setFloats] = useState<Float[]>([])
  const [comments, setComments] = useState<FeedLine[]>([])
  const [viewers, setViewers] = useState(0)
  const [tips, setTips] = useState<Tips>({ total: 0, top: [], last: null })

  useEffect(() => {
    const { on } = app.getState()
    const timers = new Set<ReturnType<typeof setTimeout>>()
    const later = (run: () => void, ms: number) => timers.add(setTimeout(run, ms))
    const say = (line: Omit<FeedLine, "key">) =>
      setComments((old) => [...old.slice(-COMMENTS), { ...line, key: newKey() }])
    const stops = [
      on("live:tip", (tip) => {
        if (tip.chat_id !== chatId) return
        setTips({ total: tip.total, top: tip.top ?? [], last: tip })
        say({ ...tip, text: tip.text ?? "" })
        // Hides the tip if it is still the latest. With tips at 0 and 3 seconds, the first timer
        // fires at 5, finds the second tip and leaves it until 8.
        later(() => setTips((old) => (old.last === tip ? { ...old, last: null } : old)), TIP_MS)
      }),
      on("live:react", ({ chat_id, emoji }) => {
        if (chat_id !== chatId) return
        const id = newKey()
        // The place is from 10 up to 70 percent.
        setFloats((old) => [...old.slice(-FLOATS), { id, emoji, x: 10 + Math.random() * 60 }])
        later(() => setFloats((old) => old.filter((float) => float.id !== id)), FLOAT_MS)
      }),
      on("live:comment", (comment) => void (comment.chat_id === chatId && say(comment))),
      on("live:viewers", (event) => void (event.chat_id === chatId && setViewers(event.viewers))),
    ]
    return () => {
      for (const stop of stops) stop()
      for (const timer of timers) clearTimeout(timer)
    }
  }, [app, chatId])

  return { floats, comments, viewers, setViewers, tips }
}
