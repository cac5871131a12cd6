export interface VideoThumb {
  /** Data URL of an early frame. */
  thumb?: string
  /** Pixels. */
  w?: number
  h?: number
  duration_ms?: number
}

export function makeVideoThumb(_file: Blob, _options?: { maxDim?: number; quality?: number }): Promise<VideoThumb> {
  throw new Error("not built yet")
}

/** Plays a large video into a smaller one. */
export function reencodeVideo(
  _file: Blob,
  _options?: { onProgress?: (done: number) => void; signal?: AbortSignal },
): Promise<{ blob: Blob; mime: string }> {
  throw new Error("not built yet")
}

/** The first type that this browser records; empty for none. */
export function recorderMime(_kind: "video" | "voice"): string {
  throw new Error("not built yet")
}
