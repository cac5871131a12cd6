import type { DealFileRef } from "@contract/deals.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { canvasToBlob, drawScaled, fillBehind, loadBitmap, pictureUrl } from "@/core/media/pictures.ts"
import type { ApiError } from "@/core/net/api.ts"
import { getAccountId } from "@/core/net/session.ts"
import { apiBlob } from "@/core/net/uploads.ts"

export interface DealFile {
  /** Stays valid as long as the page. */
  url: string
  blob: Blob
}

export interface ViewerFile {
  url: string
  /** Without it the viewer loads the address itself. */
  blob?: Blob
  name: string
  mime: string
  /** Bytes. */
  size?: number
}

/** By API path: what was loaded once stands there at once in every later preview. */
export const dealFileCache = new Map<string, DealFile>()

onAccountWipe(() => {
  for (const { url } of dealFileCache.values()) URL.revokeObjectURL(url)
  dealFileCache.clear()
})

/** A file that only the parties of a deal may read. */
export async function fetchDealFile(path: string): Promise<DealFile> {
  const known = dealFileCache.get(path)
  if (known) return known
  const account = getAccountId()
  const blob = await apiBlob(path).catch((error: Partial<ApiError>) => {
    throw error.status ? new Error("Файл недоступен", { cause: error }) : error
  })
  const file = dealFileCache.get(path) ?? { url: await pictureUrl(blob), blob }
  // Not kept for another account that has signed in meanwhile.
  if (account === getAccountId()) dealFileCache.set(path, file)
  return file
}

export const isPdfFile = ({ name, mime }: DealFileRef) => mime === "application/pdf" || /\.pdf$/i.test(name ?? "")

const HEIC_NAME = /\.hei[cf]$/i

/** Photos of some phones, which most browsers can't show, as JPEG; every other file as it is. */
export async function heicToJpeg(file: File): Promise<File> {
  if (!/^image\/hei[cf]$/.test(file.type) && !HEIC_NAME.test(file.name)) return file
  try {
    const bitmap = await loadBitmap(file)
    try {
      const canvas = fillBehind(drawScaled(bitmap.source, bitmap.width, bitmap.height))
      const jpeg = await canvasToBlob(canvas, "image/jpeg", 0.9)
      if (!jpeg.size) throw new Error("empty")
      return new File([jpeg], `${file.name.replace(HEIC_NAME, "") || "photo"}.jpg`, { type: "image/jpeg" })
    } finally {
      bitmap.release()
    }
  } catch (cause) {
    throw new Error("Фото в формате HEIC здесь не открыть — пришлите скриншот, JPG, PNG или PDF", { cause })
  }
}
