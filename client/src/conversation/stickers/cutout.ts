/*
 * Turns a photo into a PNG of just the person, cropped to them with a small margin. The photo is
 * scaled down to a working size, the segmenter makes a mask of it, and the mask's alpha decides
 * which pixels of the picture stay. The box is then measured on that result, so it follows what is
 * really visible.
 */
import { loadSegmenter, maskToCanvas } from "@/calls/shared/segmenter.ts"
import { canvasToBlob, drawScaled, fitInto, loadBitmap } from "@/core/media/pictures.ts"

const WORK_SIDE = 1024
/** Of 255: a pixel that opaque belongs to the person. */
const OPAQUE = 96
const LEAST_SHARE = 0.01
const MARGIN = 0.04

/** Where the picture is more than a haze; null where that is next to nothing. */
function boxOfPerson({ data, width, height }: ImageData) {
  let count = 0
  // Starts inside out, so the first pixel that counts sets all four edges.
  let [left, top, right, bottom] = [width, height, -1, -1]
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (data[4 * (y * width + x) + 3]! <= OPAQUE) continue
      count++
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = Math.max(bottom, y)
    }
  }
  if (count === 0 || count < LEAST_SHARE * width * height) return null
  // 4 % of the longer side: a person 300 by 600 gets 24 pixels, less where the picture ends.
  const margin = Math.round(MARGIN * Math.max(right - left, bottom - top))
  const [x, y] = [Math.max(0, left - margin), Math.max(0, top - margin)]
  // Both edges are inclusive, hence the + 1: from 10 to 19 is 10 wide.
  return {
    x,
    y,
    w: Math.min(width - 1, right + margin) - x + 1,
    h: Math.min(height - 1, bottom + margin) - y + 1,
  }
}

/** The person of a photo without what is around them, as a PNG. Nothing leaves the device. */
export async function cutoutPerson(photo: Blob): Promise<Blob> {
  const bitmap = await loadBitmap(photo)
  const { width, height } = fitInto(bitmap.width, bitmap.height, WORK_SIDE)
  const picture = drawScaled(bitmap.source, width, height)
  bitmap.release()

  const segmenter = await loadSegmenter("IMAGE")
  const mask = maskToCanvas(segmenter.segment(picture))
  if (!mask) throw new Error("На фото не найден человек")
  const cut = document.createElement("canvas")
  Object.assign(cut, { width, height })
  const context = cut.getContext("2d", { willReadFrequently: true })!
  context.drawImage(mask, 0, 0, width, height)
  // From here on drawing keeps the new picture only where the mask is, with the mask's opacity, so
  // soft edges stay soft.
  context.globalCompositeOperation = "source-in"
  context.drawImage(picture, 0, 0)

  const box = boxOfPerson(context.getImageData(0, 0, width, height))
  if (!box) throw new Error("На фото не найден человек — стикер из фото вырезает только людей")
  const { x, y, w, h } = box
  const result = document.createElement("canvas")
  Object.assign(result, { width: w, height: h })
  // The negative offset moves the box's corner to 0, 0; the canvas clips the rest.
  result.getContext("2d")!.drawImage(cut, -x, -y)
  return canvasToBlob(result, "image/png", 1).catch((cause) => {
    throw new Error("Не удалось вырезать", { cause })
  })
}
