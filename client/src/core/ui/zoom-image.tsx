/*
 * Shows one picture and lets pointers and the wheel scale and shift it by writing its CSS
 * transform directly, without a React render. Handlers on the element share one `scale`, `offset`
 * and `gesture`: they change these, `settle` brings them back within the resting limits, and
 * `apply` writes them out. React hears only when the picture becomes zoomed or stops being so.
 */
import { useEffectEvent, useLayoutEffect, useRef } from "react"
import type { Point } from "./gestures.ts"
import css from "./zoom-image.module.css"

export interface ZoomImageProps {
  src: string
  /** Told when the picture becomes zoomed and when it rests again. */
  onZoom?: (zoomed: boolean) => void
}

/**
 * A pinch may overshoot what the picture can rest at: let go at 0.8 it springs back to 1, at 5
 * back to 4.
 */
const [PINCH_MIN, PINCH_MAX] = [0.8, 5]
const [REST_MIN, REST_MAX] = [1, 4]
const ZOOMED = 1.01
const DOUBLE_TAP_SCALE = 2.5
const TAP_MS = 300
const TAP_PX = 6
const BETWEEN_TAPS_MS = 320

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })
/**
 * Never 0, because a pinch divides by its starting distance.
 */
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y) || 1

/** A picture to zoom and move with two fingers, a double tap, a double click or the wheel. */
export function ZoomImage(props: ZoomImageProps) {
  // Another picture is another element: it starts at its resting size.
  return <Picture key={props.src} {...props} />
}

function Picture({ src, onZoom }: ZoomImageProps) {
  const image = useRef<HTMLImageElement>(null)
  const tellZoom = useEffectEvent((zoomed: boolean) => onZoom?.(zoomed))
  // Runs once per element, which is enough because a new `src` remounts it. `tellZoom` still calls
  // the latest `onZoom`.
  useLayoutEffect(() => zoomable(image.current!, tellZoom), [])
  return <img ref={image} className={css.image} src={src} alt="" draggable={false} />
}

/** The gestures on one picture, moved without React. Returns what takes them off again. */
function zoomable(image: HTMLImageElement, onZoom: (zoomed: boolean) => void): () => void {
  let scale = 1
  let offset: Point = { x: 0, y: 0 }
  let gesture:
    | { kind: "pan"; from: Point; offset: Point }
    | { kind: "pinch"; distance: number; scale: number; middle: Point }
    | null = null
  const pointers = new Map<number, Point>()
  let lastTap = 0
  let moved = false
  let pressedAt = 0
  // Kept from the last press, since the double click handler needs to know what kind of pointer
  // caused it.
  let pointerType = ""
  let told = false

  const apply = (animated: boolean) => {
    image.style.transition = animated ? "transform 0.18s ease-out" : "none"
    image.style.transform = `translate(${offset.x}px, ${offset.y}px) scale(${scale})`
    const zoomed = scale > ZOOMED
    if (zoomed !== told) {
      told = zoomed
      onZoom(zoomed)
    }
  }

  // Limits the shift so that a picture larger than the window can't be dragged past its edge. At
  // 400 px wide, scale 2.5 and a 400 px window, x stays within (1000 - 400) / 2 = 300 either way;
  // a side that fits gets 0 and is centred.
  const settle = () => {
    scale = clamp(scale, REST_MIN, REST_MAX)
    if (scale <= ZOOMED) {
      scale = 1
      offset = { x: 0, y: 0 }
      return
    }
    const limit = (side: number, window: number) => Math.max(0, (side * scale - window) / 2)
    const [x, y] = [limit(image.offsetWidth, innerWidth), limit(image.offsetHeight, innerHeight)]
    offset = { x: clamp(offset.x, -x, x), y: clamp(offset.y, -y, y) }
  }

  // Changes the scale while the spot under `point` stays where it is. From scale 1 to 2.5, a point
  // 100 px right of the centre would move to 250, so the offset takes 100 * (1 - 2.5) = -150. The
  // box must be measured before the new scale is applied.
  const zoomAbout = (next: number, point: Point) => {
    const box = image.getBoundingClientRect()
    const ratio = next / scale
    offset = {
      x: offset.x + (point.x - (box.left + box.width / 2)) * (1 - ratio),
      y: offset.y + (point.y - (box.top + box.height / 2)) * (1 - ratio),
    }
    scale = next
  }

  const toggleAt = (point: Point) => {
    if (scale > ZOOMED) {
      scale = 1
      offset = { x: 0, y: 0 }
    } else zoomAbout(DOUBLE_TAP_SCALE, point)
    settle()
    apply(true)
  }

  const at = (event: MouseEvent): Point => ({ x: event.clientX, y: event.clientY })

  const onDown = (event: PointerEvent) => {
    event.stopPropagation()
    pointerType = event.pointerType
    try {
      image.setPointerCapture(event.pointerId)
    } catch {
      // The pointer may be gone already.
    }
    pointers.set(event.pointerId, at(event))
    if (pointers.size === 1) {
      moved = false
      pressedAt = Date.now()
      gesture = { kind: "pan", from: at(event), offset }
    } else if (pointers.size === 2) {
      const [a, b] = [...pointers.values()] as [Point, Point]
      // Two fingers are never a tap, even if neither moves.
      moved = true
      gesture = { kind: "pinch", distance: distance(a, b), scale, middle: middle(a, b) }
    }
  }

  const onMove = (event: PointerEvent) => {
    if (!pointers.has(event.pointerId)) return
    pointers.set(event.pointerId, at(event))
    if (gesture?.kind === "pinch" && pointers.size >= 2) {
      const [a, b] = [...pointers.values()] as [Point, Point]
      const now = middle(a, b)
      // The scale follows from where the pinch began, so rounding doesn't add up; the middle is
      // replaced at each move, so only its latest shift is added to the offset.
      zoomAbout(clamp((gesture.scale * distance(a, b)) / gesture.distance, PINCH_MIN, PINCH_MAX), now)
      offset = { x: offset.x + now.x - gesture.middle.x, y: offset.y + now.y - gesture.middle.y }
      gesture.middle = now
      apply(false)
    } else if (gesture?.kind === "pan") {
      const [dx, dy] = [event.clientX - gesture.from.x, event.clientY - gesture.from.y]
      // Tracked at resting size too, where nothing is panned: a swipe must not count as a tap.
      if (Math.abs(dx) + Math.abs(dy) > TAP_PX) moved = true
      if (scale <= ZOOMED) return
      offset = { x: gesture.offset.x + dx, y: gesture.offset.y + dy }
      apply(false)
    }
  }

  const onUp = (event: PointerEvent) => {
    if (!pointers.has(event.pointerId)) return
    event.stopPropagation()
    pointers.delete(event.pointerId)
    const [rest] = pointers.values()
    if (rest) {
      // The remaining finger goes on as a pan from where it is now, so the picture doesn't jump.
      if (pointers.size === 1) gesture = { kind: "pan", from: rest, offset }
      return
    }
    gesture = null
    const now = Date.now()
    // `pointercancel` ends here as well but is no tap. The mouse is left to the `dblclick`
    // handler, or one double click would toggle twice.
    if (event.type === "pointerup" && !moved && now - pressedAt < TAP_MS && pointerType !== "mouse") {
      if (now - lastTap < BETWEEN_TAPS_MS) {
        // Forgotten, so that a quick third tap starts a new pair.
        lastTap = 0
        return toggleAt(at(event))
      }
      lastTap = now
    }
    settle()
    apply(true)
  }

  const onWheel = (event: WheelEvent) => {
    event.preventDefault()
    event.stopPropagation()
    // The exponent makes equal turns cancel out: a delta of -100 multiplies by about 1.16, and
    // +100 divides by the same.
    zoomAbout(clamp(scale * Math.exp(-event.deltaY * 0.0015), REST_MIN, REST_MAX), at(event))
    settle()
    apply(false)
  }

  const onClick = (event: MouseEvent) => event.stopPropagation()
  const onDoubleClick = (event: MouseEvent) => {
    event.stopPropagation()
    if (pointerType === "mouse") toggleAt(at(event))
  }

  const listeners = new AbortController()
  const { signal } = listeners
  image.addEventListener("pointerdown", onDown, { signal })
  image.addEventListener("pointermove", onMove, { signal })
  image.addEventListener("pointerup", onUp, { signal })
  image.addEventListener("pointercancel", onUp, { signal })
  // React's own wheel listeners can't keep the page from scrolling.
  image.addEventListener("wheel", onWheel, { signal, passive: false })
  image.addEventListener("click", onClick, { signal })
  image.addEventListener("dblclick", onDoubleClick, { signal })
  return () => {
    listeners.abort()
    // Whoever was told of a zoom also hears of its end when the picture goes away zoomed.
    if (told) onZoom(false)
  }
}
