import type { MediaKind } from "./message.ts"

export interface PreparedMedia {
  blob: Blob
  mime: string
  kind: MediaKind
  name: string
  /** Pixels, of pictures only. */
  w: number | null
  h: number | null
}

export function fileKind(_file: Blob): MediaKind {
  throw new Error("not built yet")
}

/** What a picked file is sent as: photos and long videos are made smaller. */
export function prepareMedia(
  _file: File,
  _options?: { onProgress?: (done: number) => void; keepVideo?: boolean; signal?: AbortSignal },
): Promise<PreparedMedia> {
  throw new Error("not built yet")
}
