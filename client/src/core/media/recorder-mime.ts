/** The first type that this browser records. */
export const pickMime = (types: string[]): string | undefined =>
  types.find((type) => globalThis.MediaRecorder?.isTypeSupported(type))

const RECORDER_TYPES = {
  video: ["video/webm;codecs=vp9,opus", "video/webm;codecs=vp8,opus", "video/webm", "video/mp4"],
  voice: ["audio/webm;codecs=opus", "audio/ogg;codecs=opus", "audio/webm", "audio/mp4"],
}

/** Of a recorded message; empty when this browser records none. */
export const recorderMime = (kind: "video" | "voice"): string => pickMime(RECORDER_TYPES[kind]) ?? ""
