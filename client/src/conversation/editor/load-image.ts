import { onAccountWipe } from "@/core/base/wipe.ts"
import { ApiError } from "@/core/net/api.ts"
import { apiBlob } from "@/core/net/uploads.ts"
import { userStickerId } from "../stickers/sticker-text.ts"

export async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = address
  await image.decode()
  return image
}

/** By id. Each is fetched once a page. */
const stickers = new Map<string, Promise<HTMLImageElement>>()
onAccountWipe(() => stickers.clear())

async function stickerBytes(id: string): Promise<Blob> {
  const number = userStickerId(id)
  if (number !== null) return apiBlob(`/api/stickers/img/${number}`)
  const response = await fetch(`/stickers/${id}.webp`)
  if (!response.ok) throw new ApiError(`Ошибка ${response.status}`, { status: response.status })
  return response.blob()
}

/** As a file of this page: a canvas that holds a picture from another address can't be saved. */
export function loadStickerImage(id: string): Promise<HTMLImageElement> {
  const known = stickers.get(id)
  if (known) return known
  const loading = stickerBytes(id).then(async (bytes) => {
    const url = URL.createObjectURL(bytes)
    try {
      return await loadImage(url)
    } finally {
      URL.revokeObjectURL(url)
    }
  })
  stickers.set(id, loading)
  loading.catch(() => stickers.delete(id))
  return loading
}
