import { canvasToBlob, drawScaled, loadBitmap } from "@/core/media/pictures.ts"

const SIDE = 512
const MAX_BYTES = 300 * 1024

/** Any picture as a sticker: in the middle of a transparent square, as large as it fits. */
export async function normalizeSticker(file: Blob): Promise<Blob> {
  const bitmap = await loadBitmap(file)
  const canvas = document.createElement("canvas")
  canvas.width = canvas.height = SIDE
  try {
    const scale = Math.min(SIDE / bitmap.width, SIDE / bitmap.height)
    const width = Math.max(1, Math.round(bitmap.width * scale))
    const height = Math.max(1, Math.round(bitmap.height * scale))
    const context = canvas.getContext("2d")!
    context.imageSmoothingQuality = "high"
    context.drawImage(bitmap.source, (SIDE - width) / 2, (SIDE - height) / 2, width, height)
  } finally {
    bitmap.release()
  }
  for (const quality of [0.92, 0.8, 0.65]) {
    const webp = await canvasToBlob(canvas, "image/webp", quality)
    // A browser that can't write it answers with a PNG.
    if (webp.type === "image/webp" && webp.size <= MAX_BYTES) return webp
  }
  // Safari writes no WebP, and most photos are too large as a PNG of the full size.
  for (const side of [SIDE, 384, 256]) {
    const png = await canvasToBlob(drawScaled(canvas, side, side), "image/png", 1)
    if (png.size <= MAX_BYTES) return png
  }
  throw new Error("Картинка слишком сложная для стикера — попробуйте другую")
}
