import { type PointerEvent, useEffect, useRef } from "react"
import { trackDrag } from "@/core/ui/gestures.ts"

/** 1: to the right. */
export type Side = 1 | -1

interface Place {
  x: number
  y: number
}

/** Degrees for each px to the side. */
const TURN = 0.05
/** Up and down it follows only a little. */
const LIFT = 0.4
/** px a millisecond; slower, the card must have gone a third of its width. */
const THROW_SPEED = 0.4
/** The speed of a card that leaves after a press on a button. */
const BUTTON_SPEED = 1.5
const FLIGHT_MS = [150, 340] as const
const BACK_MS = 420
/** The speed counts that the finger had in its last milliseconds. */
const LOOK_BACK_MS = 90

const pose = ({ x, y }: Place) => `translate(${x}px, ${y}px) rotate(${x * TURN}deg)`

const placeOf = (card: HTMLElement): Place => {
  const { m41, m42 } = new DOMMatrix(getComputedStyle(card).transform)
  return { x: m41, y: m42 }
}

const isStill = () => matchMedia("(prefers-reduced-motion: reduce)").matches

/**
 * A card that follows the finger, flies on with its speed when it is thrown to a side, and comes back softly otherwise.
 * The card's "--pull" tells how far it is out: -1 to 1.
 */
export function useThrow(onThrown: (side: Side, flight: Promise<unknown>) => void, isHeld: boolean) {
  const card = useRef<HTMLDivElement>(null)
  const current = useRef({ onThrown, isHeld })
  current.current = { onThrown, isHeld }
  const drop = useRef(() => {})
  useEffect(() => () => drop.current(), [])

  const put = (element: HTMLElement, place: Place | null) => {
    for (const animation of element.getAnimations()) animation.cancel()
    element.style.transform = place ? pose(place) : ""
    element.style.setProperty("--pull", String(place ? Math.max(-1, Math.min(1, place.x / element.offsetWidth)) : 0))
  }

  /** Resolves when the card is out of sight. */
  const leave = (side: Side, speed = BUTTON_SPEED): Promise<unknown> => {
    const element = card.current
    if (!element) return Promise.resolve()
    const from = placeOf(element)
    const to = { x: side * (innerWidth / 2 + element.offsetWidth * 0.8), y: from.y * 1.6 }
    const [least, most] = FLIGHT_MS
    const duration = isStill() ? 1 : Math.min(most, Math.max(least, Math.abs(to.x - from.x) / speed))
    element.style.setProperty("--pull", String(side))
    const flight = element.animate([{ transform: pose(from) }, { transform: pose(to) }], {
      duration,
      easing: from.x ? "linear" : "cubic-bezier(0.5, 0, 0.8, 0.6)",
      fill: "forwards",
    })
    // Cancelled: the card is needed again.
    return flight.finished.catch(() => {})
  }

  const comeBack = () => {
    const element = card.current
    if (!element) return
    const from = placeOf(element)
    put(element, null)
    const way = [{ transform: pose(from) }, { transform: pose({ x: 0, y: 0 }) }]
    if (!isStill()) element.animate(way, { duration: BACK_MS, easing: "cubic-bezier(0.25, 1.2, 0.4, 1)" })
  }

  const onPointerDown = (press: PointerEvent<HTMLElement>) => {
    const element = card.current
    // A press in a sheet that the card has opened is heard here too.
    if (!element?.contains(press.target as Node)) return
    let start: Place = { x: 0, y: 0 }
    let way: { x: number; at: number }[] = []
    drop.current = trackDrag(press, {
      axis: "x",
      canStart: () => !current.current.isHeld,
      onStart({ dx, dy }) {
        // Caught on its way back, it goes on from there.
        const { x, y } = placeOf(element)
        start = { x: x - dx, y: y - dy * LIFT }
      },
      onMove({ dx, dy, event }) {
        way.push({ x: dx, at: event.timeStamp })
        put(element, { x: start.x + dx, y: start.y + dy * LIFT })
      },
      onEnd({ dx, event }, how) {
        way = way.filter(({ at }) => event.timeStamp - at < LOOK_BACK_MS)
        const [first, last] = [way[0], way.at(-1)]
        const speed = first && last && last.at > first.at ? (last.x - first.x) / (last.at - first.at) : 0
        const x = start.x + dx
        const side = x > 0 ? 1 : -1
        const isFast = speed * side > THROW_SPEED
        const isFar = Math.abs(x) > element.offsetWidth / 3 && speed * side > -THROW_SPEED
        if (how !== "up" || !(isFast || isFar)) return comeBack()
        current.current.onThrown(side, leave(side, Math.max(Math.abs(speed), 0.9)))
      },
    })
  }

  return { card, onPointerDown, leave, comeBack }
}
