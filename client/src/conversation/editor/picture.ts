import { canvasToBlob, fillBehind, fitInto } from "@/core/media/pictures.ts"
import type { EditorSnapshot, EditorStroke } from "./document.ts"
import { drawLayer, drawStroke } from "./drawing.ts"
import { type FilterId, filterPixels } from "./filters.ts"

const EDITOR_MAX_SIDE = 2560

function surface(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement("canvas")
  canvas.width = width
  canvas.height = height
  return canvas.getContext("2d")!
}

/** Some phones keep the memory of a canvas long after its last use. */
const release = (used: CanvasRenderingContext2D | null) => {
  if (used) used.canvas.width = used.canvas.height = 0
}

function scaleDown(image: HTMLImageElement): CanvasRenderingContext2D {
  const { width, height } = fitInto(image.naturalWidth, image.naturalHeight, EDITOR_MAX_SIDE)
  const source = surface(width, height)
  source.imageSmoothingQuality = "high"
  source.drawImage(image, 0, 0, width, height)
  return source
}

/** Mirrored first, then turned. */
function renderBaseImage({ canvas }: CanvasRenderingContext2D, { rot, flip }: EditorSnapshot) {
  const { width, height } = canvas
  const isOnSide = rot % 180 !== 0
  const base = isOnSide ? surface(height, width) : surface(width, height)
  base.translate(base.canvas.width / 2, base.canvas.height / 2)
  base.rotate((rot * Math.PI) / 180)
  if (flip) base.scale(-1, 1)
  base.drawImage(canvas, -width / 2, -height / 2)
  base.resetTransform()
  return base
}

function applyFilter(base: CanvasRenderingContext2D, plain: ImageData, id: FilterId) {
  const pixels = new ImageData(plain.data.slice(), plain.width)
  filterPixels(pixels.data, id)
  base.putImageData(pixels, 0, 0)
}

async function encode(result: CanvasRenderingContext2D, type: string, name: string): Promise<File> {
  try {
    return new File([await canvasToBlob(result.canvas, type, 0.92)], name, { type })
  } finally {
    release(result)
  }
}

interface PictureOptions {
  /** What was drawn over it before, as a picture. The eraser takes that too. */
  overlay: HTMLImageElement | null
  /** The picture may have transparent parts, which are kept. */
  isPng: boolean
}

export type Picture = ReturnType<typeof createPicture>

/** Draws the document. What takes long is kept until it changes. */
export function createPicture(image: HTMLImageElement, { overlay, isPng }: PictureOptions) {
  const source = scaleDown(image)
  const { width: W, height: H } = source.canvas
  let base: CanvasRenderingContext2D | null = null
  let baseOf: unknown[] = []
  /** The base without a filter, once there was one. */
  let plain: ImageData | null = null
  let ink: CanvasRenderingContext2D | null = null
  let inked: readonly EditorStroke[] | null = null
  let wet: CanvasRenderingContext2D | null = null

  const keepsTransparency = ({ strokes, texts }: EditorSnapshot) => isPng && strokes.length === 0 && texts.length === 0

  const baseFor = (doc: EditorSnapshot, isClear = keepsTransparency(doc)) => {
    const { rot, flip, filter } = doc
    const next = [rot, flip, filter, isClear]
    if (base && next.every((part, i) => part === baseOf[i])) return base.canvas
    if (!base || !plain || rot !== baseOf[0] || flip !== baseOf[1]) {
      release(base)
      base = renderBaseImage(source, doc)
      plain = null
    }
    if (plain || filter !== "none") {
      // Whoever looks for a filter tries one after the other.
      plain ??= base.getImageData(0, 0, base.canvas.width, base.canvas.height)
      applyFilter(base, plain, filter)
    }
    // A JPEG turns what is transparent black.
    if (!isClear) fillBehind(base.canvas)
    baseOf = next
    return base.canvas
  }

  /** The overlay and the strokes; the eraser takes from them alone. */
  const inkFor = ({ strokes, dims: { W, H } }: EditorSnapshot) => {
    ink ??= surface(W, H)
    const { canvas } = ink
    const isSameSize = canvas.width === W && canvas.height === H
    if (!isSameSize) Object.assign(canvas, { width: W, height: H })
    if (!isSameSize || inked?.some((stroke, i) => stroke !== strokes[i])) inked = null
    if (!inked) {
      ink.clearRect(0, 0, W, H)
      if (overlay) ink.drawImage(overlay, 0, 0, W, H)
    }
    for (const stroke of strokes.slice(inked?.length)) drawStroke(ink, stroke)
    inked = strokes
    return canvas
  }

  const hasInk = ({ strokes }: EditorSnapshot) => overlay !== null || strokes.length > 0

  const drawLayers = (onto: CanvasRenderingContext2D, { texts }: EditorSnapshot) => {
    for (const layer of texts) drawLayer(onto, layer)
  }
  const drawOver = (onto: CanvasRenderingContext2D, doc: EditorSnapshot) => {
    if (hasInk(doc)) onto.drawImage(inkFor(doc), 0, 0)
    drawLayers(onto, doc)
  }

  /** The ink with a stroke that is not finished, as it is seen. */
  const drawWet = (onto: CanvasRenderingContext2D, doc: EditorSnapshot, stroke: EditorStroke) => {
    const { width, height } = onto.canvas
    wet ??= surface(width, height)
    Object.assign(wet.canvas, { width, height })
    wet.setTransform(onto.getTransform())
    if (hasInk(doc)) wet.drawImage(inkFor(doc), 0, 0)
    drawStroke(wet, stroke)
    onto.save()
    onto.resetTransform()
    onto.drawImage(wet.canvas, 0, 0)
    onto.restore()
  }

  return {
    dims: { W, H },

    /** `stroke`: the one that is being drawn. */
    draw(onto: CanvasRenderingContext2D, doc: EditorSnapshot, stroke: EditorStroke | null) {
      if (!stroke) {
        onto.drawImage(baseFor(doc), 0, 0)
        return drawOver(onto, doc)
      }
      onto.drawImage(baseFor(doc, false), 0, 0)
      drawWet(onto, doc, stroke)
      drawLayers(onto, doc)
    },

    /** The part that was chosen, as a new file. */
    toFile(doc: EditorSnapshot, name: string): Promise<File> {
      const { crop, dims } = doc
      const width = Math.max(1, Math.round(crop.w))
      const height = Math.max(1, Math.round(crop.h))
      const result = surface(width, height)
      // Between two pixels it would be blurred, with a dark edge.
      result.translate(-Math.min(Math.round(crop.x), dims.W - width), -Math.min(Math.round(crop.y), dims.H - height))
      result.drawImage(baseFor(doc), 0, 0)
      drawOver(result, doc)
      const stem = name.replace(/\.[^.]*$/, "") || "photo"
      return keepsTransparency(doc)
        ? encode(result, "image/png", `${stem}.png`)
        : encode(result, "image/jpeg", `${stem}.jpg`)
    },

    /** Only what was drawn and written, without a name. */
    toOverlay(doc: EditorSnapshot): Promise<File> {
      const result = surface(doc.dims.W, doc.dims.H)
      drawOver(result, doc)
      return encode(result, "image/png", "")
    },

    release() {
      for (const used of [source, base, ink, wet]) release(used)
      base = ink = wet = null
    },
  }
}
