export interface PictureOptions {
  /** Longest side in pixels. */
  maxDim?: number
  /** 0 to 1. */
  quality?: number
  /** JPEG whatever the browser could do better. */
  jpeg?: boolean
}

export interface CompressedPicture {
  blob: Blob
  mime: string
  /** Pixels; null when the file was taken as it is. */
  w: number | null
  h: number | null
}

/** Scales a picture down, upright, and encodes it anew. */
export function compressImage(_file: Blob, _options?: PictureOptions): Promise<CompressedPicture> {
  throw new Error("not built yet")
}

/** The same as a file for a form. What is no photo stays as it is. */
export function compressPhoto(_file: File, _options?: PictureOptions): Promise<File> {
  throw new Error("not built yet")
}

/** A tiny picture as a data URL, or null. */
export function makeImageThumb(_file: Blob, _side = 24): Promise<string | null> {
  throw new Error("not built yet")
}
