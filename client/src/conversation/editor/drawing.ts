/*
 * Paints strokes and layers onto a 2D canvas, in whatever coordinates the caller's transform has
 * set up. A layer's padding, line height and outline derive from its `size`, so its proportions
 * hold as it grows. measureLayer gives the box that both drawLayer and drawFrame centre on the
 * layer's x and y. drawStroke, drawLayer and drawFrame put the surface's state back when they end;
 * measureLayer leaves its font set.
 */
import type { EditorLayer, EditorStroke } from "./document.ts"

// One stroke or layer at a time. Both the screen and the result are drawn by these.

type Surface = CanvasRenderingContext2D

/** Letters on them are black. */
const LIGHT_COLORS = ["#ffffff", "#ffcc00", "#34c759", "#ff9500"]
/**
 * Compares the strings exactly, so a light colour written in capitals or as rgb() would get white
 * letters.
 */
export const plateTextColor = (plate: string) => (LIGHT_COLORS.includes(plate) ? "#000000" : "#ffffff")

const fontOf = (size: number) => `700 ${size}px Emoji, system-ui, sans-serif`

/**
 * Only builds the path; the caller strokes it. Middle points steer the curve, which passes halfway
 * between them, so the joints are smooth. Points at 0, 10, 20 and 30 give curves ending at 15 and
 * 25, then a straight line to 30.
 */
function trace(surface: Surface, [first, ...rest]: EditorStroke["pts"]) {
  surface.beginPath()
  surface.moveTo(...first!)
  // `rest` is a new array, so taking its end off leaves the stroke's own points as they are.
  const last = rest.pop()
  // A line without a length would show nothing.
  if (!last) return surface.lineTo(first![0] + 0.01, first![1])
  rest.forEach(([x, y], i) => {
    const [nextX, nextY] = rest[i + 1] ?? last
    surface.quadraticCurveTo(x, y, (x + nextX) / 2, (y + nextY) / 2)
  })
  surface.lineTo(...last)
}

export function drawStroke(surface: Surface, { kind, color, size, pts }: EditorStroke): void {
  // trace needs a first point.
  if (pts.length === 0) return
  surface.save()
  surface.lineCap = "round"
  surface.lineJoin = "round"
  surface.strokeStyle = color
  surface.lineWidth = size
  trace(surface, pts)
  if (kind === "marker") {
    // The line is a single path stroked once, so it gets no darker where it crosses itself.
    surface.lineWidth = 2.2 * size
    surface.globalAlpha = 0.45
  }
  // Takes away what the surface already holds under the line, whatever the stroke's colour.
  if (kind === "eraser") surface.globalCompositeOperation = "destination-out"
  if (kind === "neon") {
    surface.shadowColor = color
    // Shadows alone don't grow with the surface's scale.
    surface.shadowBlur = 1.6 * size * surface.getTransform().a
    surface.stroke()
    surface.shadowColor = "transparent"
    surface.strokeStyle = "rgb(255 255 255 / 90%)"
    surface.lineWidth = 0.4 * size
  }
  surface.stroke()
  surface.restore()
}

interface LayerBox {
  lines: string[]
  /** Height of a line. */
  lh: number
  w: number
  h: number
  pad: number
}

export function measureLayer(surface: Surface, { style, text, size, img }: EditorLayer): LayerBox {
  if (style === "sticker") {
    const w = 3 * size
    // A picture that isn't loaded has a naturalWidth of 0 and counts as square. At size 40, one of
    // 200 by 100 gets a box of 120 by 60.
    const shape = img?.naturalWidth ? img.naturalHeight / img.naturalWidth : 1
    return { lines: [], lh: 0, w, h: w * shape, pad: 0 }
  }
  // drawLayer writes with this font too, so it must be set before the text is measured and stay
  // set.
  surface.font = fontOf(size)
  const lines = text.split("\n")
  const lh = 1.2 * size
  const pad = 0.35 * size
  const widest = Math.max(...lines.map((line) => surface.measureText(line).width))
  return { lines, lh, w: widest + 2 * pad, h: lines.length * lh + 2 * pad, pad }
}

/** The text with as many line breaks as it takes for no line to be wider than that. */
export function wrapText(text: string, size: number, width: number): string {
  const surface = document.createElement("canvas").getContext("2d")!
  surface.font = fontOf(size)
  const wrapLine = (line: string) => {
    const lines: string[] = []
    for (const word of line.split(" ")) {
      const longer = lines.length > 0 ? `${lines.at(-1)} ${word}` : word
      // The last line is the one being filled. For the first word the list is empty, and splice
      // just puts it in. A word wider than `width` gets a line to itself and is not split.
      if (lines.length > 0 && surface.measureText(longer).width > width) lines.push(word)
      else lines.splice(-1, 1, longer)
    }
    return lines.join("\n")
  }
  return text.split("\n").map(wrapLine).join("\n")
}

/** Draws around the layer's middle, turned as it is. */
function turned(surface: Surface, { x, y, angle = 0 }: EditorLayer, draw: () => void) {
  surface.save()
  surface.translate(x, y)
  // After the move, so that the layer turns around its own middle and not around the surface's
  // origin.
  surface.rotate(angle)
  draw()
  surface.restore()
}

export function drawLayer(surface: Surface, layer: EditorLayer): void {
  const { style, color, size, img } = layer
  turned(surface, layer, () => {
    const { lines, lh, w, h, pad } = measureLayer(surface, layer)
    if (style === "sticker") {
      if (img) surface.drawImage(img, -w / 2, -h / 2, w, h)
      return
    }
    surface.textAlign = "center"
    surface.textBaseline = "middle"
    surface.lineJoin = "round"
    surface.fillStyle = style === "emoji" ? "#000000" : color
    if (style === "box") {
      surface.beginPath()
      if (surface.roundRect) surface.roundRect(-w / 2, -h / 2, w, h, 0.3 * size)
      else surface.rect(-w / 2, -h / 2, w, h)
      surface.fill()
      surface.fillStyle = plateTextColor(color)
    }
    surface.strokeStyle = color === "#000000" ? "#ffffff" : "rgb(0 0 0 / 85%)"
    surface.lineWidth = Math.max(2, 0.14 * size)
    lines.forEach((line, i) => {
      // The middle of line `i`. One line at size 100 has h 190 and pad 35, so y is -95 + 35 + 60 =
      // 0.
      const y = -h / 2 + pad + lh * (i + 0.5)
      // Before the fill, which then covers the inner half of the outline and keeps the letters'
      // shape.
      if (style === "outline") surface.strokeText(line, 0, y)
      surface.fillText(line, 0, y)
    })
  })
}

/** The dashes around the selected layer. */
export function drawFrame(surface: Surface, layer: EditorLayer): void {
  const { size } = layer
  turned(surface, layer, () => {
    const { w, h } = measureLayer(surface, layer)
    const beyond = 0.15 * size
    surface.setLineDash([0.25 * size, 0.2 * size])
    surface.strokeStyle = "rgb(255 255 255 / 85%)"
    surface.lineWidth = Math.max(1.5, 0.05 * size)
    surface.strokeRect(-w / 2 - beyond, -h / 2 - beyond, w + 2 * beyond, h + 2 * beyond)
  })
}
