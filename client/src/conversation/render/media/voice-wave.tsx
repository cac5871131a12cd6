import { type PointerEvent, useMemo, useRef, useState } from "react"
import type { MediaMessage } from "../../shared/message.ts"
import css from "./voice-wave.module.css"

const LEAST_LEVELS = 8
const MOST_LEVELS = 64
const MADE_UP = 28
/** Of one bar with the gap behind it. */
const STEP = 4
const HEIGHT = 26

/** Heights of the bars, 0 to 1. */
const barsOf = (levels: number[]) =>
  levels.slice(0, MOST_LEVELS).map((level) => 0.1 + 0.9 * Math.min(1, Math.max(0, level / 100)))

/** Without a recorded loudness. */
function madeUpBars({ id }: MediaMessage): number[] {
  const seed = typeof id === "number" ? id % 7 : 0
  return Array.from({ length: MADE_UP }, (_, bar) => 0.3 + 0.7 * Math.abs(Math.sin(1.7 * bar + seed)))
}

const drawn = (bars: number[]) =>
  bars.map((bar, index) => `M${index * STEP + 1.5} ${(HEIGHT * (1 - bar)) / 2}v${HEIGHT * bar}`).join("")

interface Props {
  msg: MediaMessage
  /** 0 to 1 */
  played: number
  disabled: boolean
  /** Where the finger is, and null when it has gone. */
  onPull: (share: number | null) => void
  onSeek: (share: number) => void
}

/** How loud a voice message is, and where it plays: pulled along, it plays from there. */
export function VoiceWave({ msg, played, disabled, onPull, onSeek }: Props) {
  const { wave } = msg.payload
  // They stay when the message gets its id. The loudness of one's own is measured while it is on its way.
  const [madeUp] = useState(() => madeUpBars(msg))
  const bars = useMemo(() => (wave && wave.length >= LEAST_LEVELS ? barsOf(wave) : madeUp), [wave, madeUp])
  const path = useMemo(() => drawn(bars), [bars])
  const pulled = useRef<number | null>(null)
  const isPulled = useRef(false)
  const width = bars.length * STEP - 1

  const end = (isLetGo: boolean) => {
    if (isLetGo && pulled.current !== null) onSeek(pulled.current)
    isPulled.current = false
    pulled.current = null
    onPull(null)
  }
  return (
    <div className={css.wave}>
      <svg viewBox={`0 0 ${width} ${HEIGHT}`} preserveAspectRatio="none" aria-hidden="true">
        <path d={path} />
        <path className={css.lit} d={drawn(bars.slice(0, Math.ceil(played * bars.length)))} />
      </svg>
      <input
        type="range"
        min={0}
        max={100}
        step="any"
        value={played * 100}
        disabled={disabled}
        aria-label="Перемотка"
        aria-valuetext={`${Math.round(played * 100)} %`}
        onPointerDown={(event: PointerEvent) => {
          // The row would be pulled aside, or open its menu.
          event.stopPropagation()
          isPulled.current = event.button === 0
        }}
        onContextMenu={(event) => {
          if (!isPulled.current) return
          event.preventDefault()
          event.stopPropagation()
        }}
        onChange={({ target }) => {
          const share = Number(target.value) / 100
          if (!isPulled.current) return onSeek(share)
          pulled.current = share
          onPull(share)
        }}
        onPointerUp={() => end(true)}
        onPointerCancel={() => end(false)}
      />
    </div>
  )
}
