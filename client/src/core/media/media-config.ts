/** A sent photo, and a video that was made smaller, stay well below the smallest file limit of a chat. */
export const MEDIA_CONFIG = {
  /** Longest side of a sent photo, pixels. */
  imageMaxDim: 1920,
  imageQuality: 0.82,
  /** Megabytes of 1,048,576 bytes. */
  videoReencodeAboveMb: 16,
  /** Making a video smaller takes as long as it plays: longer ones go out as they are. */
  videoMaxReencodeSec: 120,
  /** Bits a second. */
  videoBitrate: 1_000_000,
}
