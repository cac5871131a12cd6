/*
 * Paints the editor's picture onto a canvas and repaints it when the state, a running stroke or
 * the size changes. `draw` reads everything from the store at that moment, fits the canvas to the
 * screen and sets one transform, after which all is drawn in the picture's own coordinates. Store
 * and hand ask for a frame through `drawSoon`, while a new size draws at once.
 */
import { type Editor, selectedLayer } from "./create-editor.ts"
import type { Rect } from "./document.ts"
import { drawFrame } from "./drawing.ts"
import { createHand } from "./hand.ts"
import { fitView, shownPart } from "./view.ts"

const MAX_PIXEL_RATIO = 3

/** `px`: a pixel of the screen, in those of the picture. */
function drawCropFrame(surface: CanvasRenderingContext2D, { x, y, w, h }: Rect, whole: Rect, px: number) {
  // The crop lies inside `whole`, so it is covered by two rectangles and `evenodd` leaves it
  // unfilled: only what surrounds it gets dark.
  surface.fillStyle = "rgb(0 0 0 / 60%)"
  surface.beginPath()
  surface.rect(whole.x, whole.y, whole.w, whole.h)
  surface.rect(x, y, w, h)
  surface.fill("evenodd")

  surface.strokeStyle = "rgb(255 255 255 / 35%)"
  surface.lineWidth = px
  surface.beginPath()
  for (const third of [1 / 3, 2 / 3]) {
    surface.moveTo(x + w * third, y)
    surface.lineTo(x + w * third, y + h)
    surface.moveTo(x, y + h * third)
    surface.lineTo(x + w, y + h * third)
  }
  surface.stroke()

  surface.strokeStyle = "rgb(255 255 255 / 90%)"
  surface.lineWidth = 1.5 * px
  surface.strokeRect(x, y, w, h)

  // The corner lines run half their thickness outside the crop, so their inner edge meets its
  // border and covers nothing of the chosen part.
  const [arm, thick] = [22 * px, 4 * px]
  surface.strokeStyle = "#ffffff"
  surface.lineWidth = thick
  surface.beginPath()
  for (const [cornerX, inX] of [
    [x - thick / 2, 1],
    [x + w + thick / 2, -1],
  ] as const) {
    for (const [cornerY, inY] of [
      [y - thick / 2, 1],
      [y + h + thick / 2, -1],
    ] as const) {
      surface.moveTo(cornerX + inX * arm, cornerY)
      surface.lineTo(cornerX, cornerY)
      surface.lineTo(cornerX, cornerY + inY * arm)
    }
  }
  surface.stroke()
}

/** Shows the picture on the canvas and lets fingers, mouse and pen work on it. Returns what ends both. */
export function openStage(canvas: HTMLCanvasElement, editor: Editor): () => void {
  const surface = canvas.getContext("2d")!
  let frame = 0

  const draw = () => {
    // The size observer calls this directly, perhaps with a frame still waiting. That one is
    // dropped, and 0 lets `drawSoon` ask again.
    cancelAnimationFrame(frame)
    frame = 0
    const { picture, doc, tool, ...state } = editor.getState()
    const { clientWidth: width, clientHeight: height } = canvas
    if (!picture || !width || !height) return
    const ratio = Math.min(MAX_PIXEL_RATIO, devicePixelRatio)
    const size = { width: Math.round(width * ratio), height: Math.round(height * ratio) }
    if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
    surface.resetTransform()
    surface.clearRect(0, 0, canvas.width, canvas.height)

    const { s, ox, oy, sx, sy } = fitView({ width, height }, doc, tool)
    // A point p lands at (ox + (p - sx) * s) * ratio. With s 0.5, ox 10, sx 100 and ratio 2, x =
    // 100 goes to 20 and x = 300 to 220.
    surface.setTransform(s * ratio, 0, 0, s * ratio, (ox - sx * s) * ratio, (oy - sy * s) * ratio)
    const shown = shownPart(doc, tool)
    surface.save()
    surface.beginPath()
    surface.rect(shown.x, shown.y, shown.w, shown.h)
    surface.clip()
    surface.imageSmoothingQuality = "medium"
    picture.draw(surface, doc, hand.stroke())
    surface.restore()

    if (tool === "crop") drawCropFrame(surface, doc.crop, shown, 1 / s)
    const layer = tool === "text" && selectedLayer({ doc, selected: state.selected })
    if (layer) drawFrame(surface, layer)
  }
  const drawSoon = () => {
    // A frame that is already asked for keeps its id here, so many changes in a row cost one
    // drawing.
    frame ||= requestAnimationFrame(draw)
  }

  const hand = createHand(canvas, editor, drawSoon)
  const unsubscribe = editor.subscribe(drawSoon)
  // At once: a canvas loses its picture with a new size.
  const sizes = new ResizeObserver(draw)
  sizes.observe(canvas)
  return () => {
    hand.stop()
    unsubscribe()
    sizes.disconnect()
    cancelAnimationFrame(frame)
  }
}
