import { badInput, Failure } from "./failure.ts"

const MB = 1024 * 1024
/** Clients show no small picture that is larger. */
const MOST_PIXELS = 2048 * 2048

/** Bytes of a request that carries a photo, with what its form adds. */
export const photoLimit = (mb = 3) => mb * MB + 64 * 1024

/** By its first bytes: a name can tell anything, and a file of some kilobytes can unpack to gigabytes. */
export async function checkPicture(bytes: Uint8Array, kinds: string[], refusal: string): Promise<void> {
  const { default: sharp } = await import("sharp")
  const found = sharp(bytes).metadata()
  const { format, width, height } = await found.catch(() => {
    throw badInput(refusal)
  })
  if (!kinds.includes(format)) throw badInput(refusal)
  if (width * height > MOST_PIXELS) throw badInput("Картинка слишком большая")
}

/** The photo of a form, to be shown to others. */
export async function readPhoto(photo: unknown, mb = 3): Promise<Uint8Array> {
  if (!(photo instanceof File)) throw badInput("Нет фото")
  if (photo.size > mb * MB) throw new Failure(413, `Фото больше ${mb} МБ`, "FILE_TOO_BIG")
  const bytes = new Uint8Array(await photo.arrayBuffer())
  await checkPicture(bytes, ["jpeg", "png", "gif", "webp"], "Это не фото")
  return bytes
}

/** A drawing that stands for a photo. Clients show no SVG that comes from outside. */
export async function pictureReply(svg: string): Promise<Response> {
  const { default: sharp } = await import("sharp")
  const png = await sharp(Buffer.from(svg)).png().toBuffer()
  return new Response(new Uint8Array(png), { headers: { "Content-Type": "image/png" } })
}
