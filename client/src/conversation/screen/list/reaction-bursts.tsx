import { useEffect } from "react"
import { useStore } from "zustand"
import { Layer } from "@/core/ui/kit.ts"
import type { Burst } from "../../model/message-tools.ts"
import { useOpenScreen } from "../../model/open-screen.ts"
import { ReactionBurst } from "../../stickers/reaction-burst.tsx"
import css from "./reaction-bursts.module.css"
import { followReactions } from "./reaction-marks.ts"

const BURST_MS = 1600
const BIG_BURST_MS = 1700

/** Reactions that the person gives burst where they are pressed; those that others give them, over the whole screen. */
export function ReactionBursts() {
  const { tools, conversation, app, chatId } = useOpenScreen()
  const bursts = useStore(tools, (state) => state.bursts)

  useEffect(() => {
    const look = followReactions(chatId)
    let seen: unknown
    const celebrate = () => {
      const { messages, loading } = conversation.getState()
      if (loading || messages.length === 0 || messages === seen || document.visibilityState !== "visible") return
      seen = messages
      const emoji = look(messages, app.getState().user.id)
      if (!emoji) return
      navigator.vibrate?.([12, 40, 20])
      tools.burst(emoji)
    }
    celebrate()
    const off = conversation.subscribe(celebrate)
    document.addEventListener("visibilitychange", celebrate)
    return () => {
      off()
      document.removeEventListener("visibilitychange", celebrate)
    }
  }, [tools, conversation, app, chatId])

  if (bursts.length === 0) return null
  return (
    <Layer>
      <div className={css.above}>
        {bursts.map((burst) => (
          <OneBurst key={burst.id} burst={burst} onEnd={tools.endBurst} />
        ))}
      </div>
    </Layer>
  )
}

function OneBurst({ burst, onEnd }: { burst: Burst; onEnd: (id: number) => void }) {
  const { id, emoji, at } = burst
  useEffect(() => {
    const timer = setTimeout(onEnd, at ? BURST_MS : BIG_BURST_MS, id)
    return () => clearTimeout(timer)
  }, [id, at, onEnd])
  if (at) return <ReactionBurst emoji={emoji} x={at.x} y={at.y} />
  return (
    <>
      <i className={css.dim} />
      <ReactionBurst emoji={emoji} x={innerWidth / 2} y={innerHeight * 0.45} big />
    </>
  )
}
