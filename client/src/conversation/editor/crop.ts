import { clamp, type Dims, type Place, type Rect, wholeOf } from "./document.ts"

export const CROP_RATIOS = [
  { id: "free", label: "Свободно" },
  { id: "orig", label: "Исходный" },
  { id: "1", label: "1:1", ratio: 1 },
  { id: "4:3", label: "4:3", ratio: 4 / 3 },
  { id: "3:4", label: "3:4", ratio: 3 / 4 },
  { id: "16:9", label: "16:9", ratio: 16 / 9 },
  { id: "9:16", label: "9:16", ratio: 9 / 16 },
] as const satisfies { id: string; label: string; ratio?: number }[]

export type CropRatio = (typeof CROP_RATIOS)[number]["id"]

/** Width to height; null when both are free. */
export function ratioOf(id: CropRatio, { W, H }: Dims): number | null {
  if (id === "orig") return W / H
  const found = CROP_RATIOS.find((ratio) => ratio.id === id)
  return found && "ratio" in found ? found.ratio : null
}

/** The largest part of that ratio, in the middle of the picture. */
export function largestCrop(dims: Dims, ratio: number | null): Rect {
  const { W, H } = dims
  if (!ratio) return wholeOf(dims)
  const w = Math.min(W, H * ratio)
  const h = Math.min(H, W / ratio)
  return { x: (W - w) / 2, y: (H - h) / 2, w, h }
}

export interface Edges {
  left: boolean
  right: boolean
  top: boolean
  bottom: boolean
}

/** The edges that a press takes hold of, two near a corner; null: none. */
export function grabEdges([px, py]: Place, { x, y, w, h }: Rect, zone: number): Edges | null {
  // How far the press lies outside of each edge.
  const [left, right, top, bottom] = [x - px, px - x - w, y - py, py - y - h]
  if (Math.max(left, right, top, bottom) > zone) return null
  // The middle of a small part is left free, to move it.
  const isNear = (outside: number, side: number) => outside > -Math.min(zone, side / 3)
  const edges = { left: isNear(left, w), right: isNear(right, w), top: isNear(top, h), bottom: isNear(bottom, h) }
  return Object.values(edges).some(Boolean) ? edges : null
}

export const moveCrop = (crop: Rect, dx: number, dy: number, { W, H }: Dims): Rect => ({
  ...crop,
  x: clamp(crop.x + dx, 0, W - crop.w),
  y: clamp(crop.y + dy, 0, H - crop.h),
})

/** Null: it would reach out of the picture. */
export function resizeCrop(
  { x, y, w, h }: Rect,
  { left, right, top, bottom }: Edges,
  [dx, dy]: Place,
  { W, H }: Dims,
  ratio: number | null,
): Rect | null {
  const least = Math.min(Math.max(40, 0.08 * Math.min(W, H)), W, H)
  let [x1, y1, x2, y2] = [x, y, x + w, y + h]
  if (left) x1 = clamp(x1 + dx, 0, x2 - least)
  if (right) x2 = clamp(x2 + dx, x1 + least, W)
  if (top) y1 = clamp(y1 + dy, 0, y2 - least)
  if (bottom) y2 = clamp(y2 + dy, y1 + least, H)
  if (ratio) {
    const followsWidth = !top && !bottom
    const width = followsWidth ? x2 - x1 : (y2 - y1) * ratio
    const height = followsWidth ? width / ratio : y2 - y1
    if (left) x1 = x2 - width
    else x2 = x1 + width
    if (top) y1 = y2 - height
    else y2 = y1 + height
  }
  // What a division leaves over counts as inside.
  const isInside = x1 > -0.01 && y1 > -0.01 && x2 < W + 0.01 && y2 < H + 0.01
  return isInside ? { x: Math.max(0, x1), y: Math.max(0, y1), w: x2 - x1, h: y2 - y1 } : null
}
