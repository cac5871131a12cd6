import { sleep } from "../base/async.ts"
import { objectUrl } from "../base/object-url.ts"
import { MEDIA_CONFIG } from "./media-config.ts"

export interface PictureOptions {
  /** Longest side in pixels. */
  maxDim?: number
  /** 0 to 1. */
  quality?: number
  /** JPEG whatever the browser could do better. */
  jpeg?: boolean
}

interface CompressedPicture {
  blob: Blob
  mime: string
  /** Pixels; null when the file was taken as it is. */
  w: number | null
  h: number | null
}

interface Bitmap {
  source: ImageBitmap | HTMLImageElement
  width: number
  height: number
  release(): void
}

/** A decoded picture, turned upright. */
export async function loadBitmap(file: Blob): Promise<Bitmap> {
  try {
    const source = await createImageBitmap(file, { imageOrientation: "from-image" })
    return { source, width: source.width, height: source.height, release: () => source.close() }
  } catch {
    // Some browsers open more kinds of pictures in an element than as a bitmap.
    const url = URL.createObjectURL(file)
    const source = new Image()
    source.src = url
    const release = () => URL.revokeObjectURL(url)
    try {
      await source.decode()
    } catch {
      release()
      throw new Error("Не удалось открыть картинку")
    }
    return { source, width: source.naturalWidth, height: source.naturalHeight, release }
  }
}

/** Upright, in pixels. Quicker than decoding it. */
export async function pictureSize(file: Blob): Promise<{ w?: number; h?: number }> {
  const picture = new Image()
  const url = URL.createObjectURL(file)
  await new Promise((resolve) => {
    picture.onload = picture.onerror = resolve
    picture.src = url
  })
  URL.revokeObjectURL(url)
  return picture.naturalWidth ? { w: picture.naturalWidth, h: picture.naturalHeight } : {}
}

const MOST_PIXELS = 60_000_000
const LOOK_MS = 30
const MOST_LOOKS = 700
export const TOO_LARGE = "Картинка слишком большая"

/**
 * To be awaited before a picture of somebody else is shown. Each of its pixels takes four bytes, and a file of 1 kB can
 * claim enough of them to end the page.
 */
export async function refuseHugePicture(url: string): Promise<void> {
  const picture = new Image()
  let looks = 0
  const whole = new Promise<void>((resolve) => {
    picture.onload = picture.onerror = () => {
      looks = MOST_LOOKS
      resolve()
    }
  })
  picture.src = url
  // Its size is known with its first bytes: it need not be there as a whole. From this device it is at once.
  while (looks++ < MOST_LOOKS && !picture.naturalWidth) await Promise.race([whole, sleep(LOOK_MS)])
  if (picture.naturalWidth * picture.naturalHeight > MOST_PIXELS) throw new Error(TOO_LARGE)
}

/** The address under which the page shows a picture of somebody else. */
export async function pictureUrl(file: Blob): Promise<string> {
  const url = objectUrl(file)
  try {
    await refuseHugePicture(url)
    return url
  } catch (error) {
    URL.revokeObjectURL(url)
    throw error
  }
}

export const fitInto = (width: number, height: number, maxDim: number) => {
  const scale = Math.min(1, maxDim / Math.max(width, height))
  return {
    scale,
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  }
}

export function drawScaled(source: CanvasImageSource, width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas")
  canvas.width = width
  canvas.height = height
  canvas.getContext("2d")!.drawImage(source, 0, 0, width, height)
  return canvas
}

/** JPEG has no transparency: what shines through would turn black. */
export function fillBehind(canvas: HTMLCanvasElement): HTMLCanvasElement {
  const context = canvas.getContext("2d")!
  context.globalCompositeOperation = "destination-over"
  context.fillStyle = "white"
  context.fillRect(0, 0, canvas.width, canvas.height)
  return canvas
}

export const canvasToBlob = (canvas: HTMLCanvasElement, type: string, quality: number): Promise<Blob> =>
  new Promise((resolve, reject) => {
    const take = (blob: Blob | null) => (blob ? resolve(blob) : reject(new Error("Не удалось сжать картинку")))
    canvas.toBlob(take, type, quality)
  })

async function encode(canvas: HTMLCanvasElement, quality: number, jpeg: boolean): Promise<Blob> {
  if (!jpeg) {
    const webp = await canvasToBlob(canvas, "image/webp", quality)
    // A browser that can't write it answers with another type.
    if (webp.type === "image/webp") return webp
  }
  return canvasToBlob(fillBehind(canvas), "image/jpeg", quality)
}

/** Where and when it was taken, with which camera. */
async function hasDetails(file: Blob): Promise<boolean> {
  const text = new TextDecoder("latin1").decode(await file.arrayBuffer())
  return /exif|ns\.adobe\.com\/xap|photoshop 3\.0/i.test(text)
}

/** Scales a picture down, upright, and encodes it anew. */
export async function compressImage(file: Blob, options: PictureOptions = {}): Promise<CompressedPicture> {
  const { maxDim = MEDIA_CONFIG.imageMaxDim, quality = MEDIA_CONFIG.imageQuality, jpeg = false } = options
  // A GIF drawn anew would stand still.
  if (file.type === "image/gif") return { blob: file, mime: file.type, w: null, h: null }
  const bitmap = await loadBitmap(file)
  try {
    const { scale, width, height } = fitInto(bitmap.width, bitmap.height, maxDim)
    const blob = await encode(drawScaled(bitmap.source, width, height), quality, jpeg)
    const isSmaller = scale < 1 || blob.size < file.size
    // Some browsers show no others, and an SVG that somebody else has made is shown in none.
    const isCommon = /^image\/(jpeg|png|webp)$/.test(file.type)
    if (!isSmaller && isCommon && !(await hasDetails(file))) return { blob: file, mime: file.type, w: width, h: height }
    return { blob, mime: blob.type, w: width, h: height }
  } finally {
    bitmap.release()
  }
}

/** The same as a file for a form. What is no photo stays as it is. */
export async function compressPhoto(file: File, options: PictureOptions = {}): Promise<File> {
  if (!file.type.startsWith("image/") || file.type === "image/gif") return file
  const { blob, mime } = await compressImage(file, { maxDim: 1280, quality: 0.72, ...options })
  const ending = mime.includes("png") ? "png" : mime.includes("webp") ? "webp" : "jpg"
  return new File([blob], `photo.${ending}`, { type: mime })
}

/** A tiny picture as a data URL, or null. */
export async function makeImageThumb(file: Blob, side = 24, quality = 0.5): Promise<string | null> {
  try {
    const bitmap = await loadBitmap(file)
    try {
      const { width, height } = fitInto(bitmap.width, bitmap.height, side)
      return fillBehind(drawScaled(bitmap.source, width, height)).toDataURL("image/jpeg", quality)
    } finally {
      bitmap.release()
    }
  } catch {
    return null
  }
}

/** The clipboard takes pictures as PNG only. */
async function toPng(picture: Blob): Promise<Blob> {
  if (picture.type === "image/png") return picture
  const { source, width, height, release } = await loadBitmap(picture)
  try {
    return await canvasToBlob(drawScaled(source, width, height), "image/png", 1)
  } finally {
    release()
  }
}

/** Called during the press itself, or some browsers refuse it: the clipboard waits for the picture. */
export const copyPicture = (picture: Blob | Promise<Blob>): Promise<void> =>
  navigator.clipboard.write([new ClipboardItem({ "image/png": Promise.resolve(picture).then(toPng) })])
