import { compressImage } from "@/core/media/pictures.ts"
import { type ReencodeOptions, reencodeVideo } from "@/core/media/videos.ts"
import type { MediaKind } from "../shared/message.ts"

interface PreparedMedia {
  blob: Blob
  mime: string
  kind: MediaKind
  name: string
  /** Pixels, of pictures only. */
  w: number | null
  h: number | null
}

export function fileKind({ type }: Blob): MediaKind {
  if (type.startsWith("image/") && !type.includes("svg")) return "image"
  if (type.startsWith("video/")) return "video"
  return type.startsWith("audio/") ? "voice" : "file"
}

async function prepareImage(file: File): Promise<PreparedMedia | null> {
  // One that this browser can't open goes out as a file.
  const picture = await compressImage(file).catch(() => null)
  if (!picture) return null
  const [, stem = file.name, ownEnding = "img"] = /^(.*)\.([^.]*)$/s.exec(file.name) ?? []
  const ending = { "image/webp": "webp", "image/jpeg": "jpg" }[picture.mime] ?? ownEnding
  return { ...picture, kind: "image", name: `${stem}.${ending}` }
}

/** What a picked file is sent as: photos and long videos are made smaller. `keepVideo`: round videos stay as they are. */
export async function prepareMedia(
  file: File,
  { keepVideo = false, ...options }: ReencodeOptions & { keepVideo?: boolean } = {},
): Promise<PreparedMedia> {
  const kind = fileKind(file)
  const prepared = kind === "image" && (await prepareImage(file))
  if (prepared) return prepared
  const whole = { name: file.name, w: null, h: null }
  if (kind === "video" && !keepVideo) return { ...whole, kind, ...(await reencodeVideo(file, options)) }
  const mime = file.type || "application/octet-stream"
  return { ...whole, kind: kind === "image" ? "file" : kind, blob: file, mime }
}
