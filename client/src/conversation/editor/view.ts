import type { Tool } from "./create-editor.ts"
import { type EditorSnapshot, type Place, wholeOf } from "./document.ts"

/** The picture's point (`sx`, `sy`) stands at (`ox`, `oy`) of the stage, `s` px of the screen for each of its own. */
interface EditorView {
  s: number
  ox: number
  oy: number
  sx: number
  sy: number
}

/** The whole picture to choose a part of it; else that part alone. */
export const shownPart = ({ crop, dims }: EditorSnapshot, tool: Tool) => (tool === "crop" ? wholeOf(dims) : crop)

export function fitView(stage: { width: number; height: number }, doc: EditorSnapshot, tool: Tool): EditorView {
  const { x, y, w, h } = shownPart(doc, tool)
  const margin = tool === "crop" ? 28 : 8
  // An open keyboard may leave a low window no room.
  const s = Math.max(0.001, Math.min((stage.width - 2 * margin) / w, (stage.height - 2 * margin) / h))
  return { s, ox: (stage.width - w * s) / 2, oy: (stage.height - h * s) / 2, sx: x, sy: y }
}

export const toPicture = ([px, py]: Place, { s, ox, oy, sx, sy }: EditorView): Place => [
  (px - ox) / s + sx,
  (py - oy) / s + sy,
]
