/*
 * Draws the welcome wheel as an SVG of equal sectors and spins it to a prize that the server has
 * already chosen. A click asks for the spin, the reply's sector index becomes a rotation, and a
 * timer shows the prize and calls onDone once the wheel has stopped. The index must refer to the
 * same order as prizes, since drawing and rotation both count sectors from it.
 */
import type { WheelPrize, WheelSpinReply } from "@contract/casino.ts"
import { useEffect, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { STATUS_LEVELS } from "../status/levels.ts"
import css from "./wheel.module.css"

/**
 * Sectors take these by index modulo the length, so a longer prize list starts again from the
 * first colour.
 */
export const WHEEL_COLORS = STATUS_LEVELS.map(({ color }) => color)
const TURN_MS = 5000
/**
 * Longer than TURN_MS, so the prize appears 200 ms after the wheel has come to rest.
 */
const REVEAL_MS = 5200
const TURNS = 6
/** The pointer rests in the middle of the sector, this much of it wide. */
const MIDDLE = 0.6

const prizeLabel = ({ kind, amount, spins }: WheelPrize) => (kind === "cash" ? `${amount} $` : `${spins} FS`)

/** How far the wheel turns, in degrees, to stop on the sector. `chance`: 0 to 1. */
export function wheelRotation(sector: number, count: number, chance: number): number {
  const slice = 360 / count
  // Sector centres are drawn at sector * slice clockwise from the top, so the rest of the circle
  // brings one back up. With 8 sectors, sector 2 and chance 0.5 this is 2160 + 270 = 2430; chance
  // 0 or 1 shifts it by 13.5 degrees of the 45.
  return 360 * TURNS + (360 - sector * slice) - (chance - 0.5) * slice * MIDDLE
}

const pointAt = (degrees: number, radius: number) => {
  // Zero degrees points up and angles grow clockwise; y is negated because it grows downwards in
  // SVG.
  const angle = (degrees * Math.PI) / 180
  return `${radius * Math.sin(angle)} ${-radius * Math.cos(angle)}`
}

/** The service has drawn the prize; the wheel turns to it. */
export function WelcomeWheel({ prizes, onDone }: { prizes: WheelPrize[]; onDone: (won: WheelSpinReply) => void }) {
  const once = useOneEffect()
  const [rotation, setRotation] = useState(0)
  const [isTurning, setTurning] = useState(false)
  const [won, setWon] = useState<WheelPrize>()
  const reveal = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Leaving the page during a turn cancels the reveal, and onDone with it.
  useEffect(() => () => clearTimeout(reveal.current), [])
  const slice = 360 / prizes.length

  const [spin, isAsking] = useAction(async () => {
    const path = "/api/casino/wheel/spin"
    const reply = await once(path, (idemKey) => api<WheelSpinReply>(path, { method: "POST", idemKey }))
    // Set before the action ends, so busy has no gap between the request and the turn.
    setTurning(true)
    setRotation(wheelRotation(reply.sector, prizes.length, Math.random()))
    reveal.current = setTimeout(() => {
      setWon(reply.prize)
      setTurning(false)
      onDone(reply)
    }, REVEAL_MS)
  })
  const busy = isAsking || isTurning

  return (
    <div className={css.wheel}>
      <div className={css.stand}>
        <svg
          viewBox="-100 -100 200 200"
          style={{ rotate: `${rotation}deg`, transitionDuration: `${TURN_MS}ms` }}
          aria-hidden="true"
        >
          {prizes.map((prize, sector) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a sector is its place
            <g key={sector} transform={`rotate(${sector * slice})`}>
              <path
                d={`M0 0L${pointAt(-slice / 2, 98)}A98 98 0 0 1 ${pointAt(slice / 2, 98)}Z`}
                fill={WHEEL_COLORS[sector % WHEEL_COLORS.length]}
              />
              <text transform="translate(0 -66) rotate(-90)" textAnchor="middle" dominantBaseline="central">
                {prizeLabel(prize)}
              </text>
            </g>
          ))}
          <circle r="17" />
        </svg>
        <span className={css.pointer} />
      </div>
      {won ? (
        <p className={css.won} role="status">
          🎉 {won.title}!
        </p>
      ) : (
        <button type="button" className="btn amber block" disabled={busy} onClick={() => void spin()}>
          {busy ? "Крутится…" : "Крутить колесо"}
        </button>
      )}
    </div>
  )
}
