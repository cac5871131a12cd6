import type { FilterId } from "./filters.ts"

// What is edited, and its changes. Places and sizes are pixels of the working picture, from its top left corner.

export type Place = readonly [x: number, y: number]

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}

export interface Dims {
  W: number
  H: number
}

export interface EditorStroke {
  kind: "pen" | "marker" | "neon" | "eraser"
  color: string
  /** Width of the line. */
  size: number
  pts: readonly Place[]
}

export interface EditorLayer {
  /** When it was made, ms. */
  id: number
  text: string
  color: string
  style: "outline" | "box" | "emoji" | "sticker"
  /** The middle. */
  x: number
  y: number
  /** Of the letters; a sticker is three times as wide. */
  size: number
  /** Radians, clockwise. */
  angle?: number
  sticker?: string
  img?: HTMLImageElement
}

/** Never changed in place: each change makes a new one, and undo takes an old one back. */
export interface EditorSnapshot {
  strokes: readonly EditorStroke[]
  /** Later ones lie on top. */
  texts: readonly EditorLayer[]
  crop: Rect
  /** Degrees, clockwise. */
  rot: number
  flip: boolean
  /** Of the turned picture. */
  dims: Dims
  filter: FilterId
}

export const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(max, value))

export const wholeOf = ({ W, H }: Dims): Rect => ({ x: 0, y: 0, w: W, h: H })

export const untouched = (dims: Dims): EditorSnapshot => ({
  strokes: [],
  texts: [],
  crop: wholeOf(dims),
  rot: 0,
  flip: false,
  dims,
  filter: "none",
})

export function isUntouched({ strokes, texts, crop, rot, flip, dims, filter }: EditorSnapshot): boolean {
  // A ratio may leave the thousandth part of a pixel over.
  const whole = wholeOf(dims)
  const isWhole = (["x", "y", "w", "h"] as const).every((side) => Math.round(crop[side]) === whole[side])
  return isWhole && strokes.length === 0 && texts.length === 0 && rot === 0 && !flip && filter === "none"
}

/** A quarter turn clockwise of a picture of that height. */
const rotatePoint = ([x, y]: Place, H: number): Place => [H - y, x]
const rotateRect = ({ x, y, w, h }: Rect, H: number): Rect => ({ x: H - (y + h), y: x, w: h, h: w })

function moveAll(doc: EditorSnapshot, move: (at: Place) => Place, turn: (angle: number) => number) {
  return {
    strokes: doc.strokes.map((stroke) => ({ ...stroke, pts: stroke.pts.map(move) })),
    texts: doc.texts.map((layer) => {
      const [x, y] = move([layer.x, layer.y])
      return { ...layer, x, y, angle: turn(layer.angle ?? 0) }
    }),
  }
}

export function turnRight(doc: EditorSnapshot): EditorSnapshot {
  const { W, H } = doc.dims
  return {
    ...doc,
    ...moveAll(
      doc,
      (at) => rotatePoint(at, H),
      (angle) => angle + Math.PI / 2,
    ),
    crop: rotateRect(doc.crop, H),
    dims: { W: H, H: W },
    rot: (doc.rot + 90) % 360,
  }
}

export function mirror(doc: EditorSnapshot): EditorSnapshot {
  const { W } = doc.dims
  const { crop } = doc
  return {
    ...doc,
    ...moveAll(
      doc,
      ([x, y]) => [W - x, y],
      (angle) => -angle,
    ),
    crop: { ...crop, x: W - crop.x - crop.w },
    flip: !doc.flip,
    // A mirrored picture turns the other way.
    rot: (360 - doc.rot) % 360,
  }
}
