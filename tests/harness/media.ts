/*
 * Makes small media in the browser and wraps media payloads in chat messages. A photo is a canvas
 * filled with one colour, a voice is a WAV file written byte by byte, and both come back as a
 * Blob.
 */
import type { ChatMessage, MediaPayload } from "@/conversation/shared/message.ts"
import { chatMessage } from "./chat-message.ts"

// Files as people send them, made in the browser.

export function makePhoto(width = 40, height = 30, colour = "teal", type = "image/png"): Promise<Blob> {
  const canvas = Object.assign(document.createElement("canvas"), { width, height })
  const context = canvas.getContext("2d")!
  context.fillStyle = colour
  context.fillRect(0, 0, width, height)
  return new Promise((resolve) => canvas.toBlob((blob) => resolve(blob!), type))
}

const RATE = 8000

/** A hum of that many seconds. */
export function makeVoice(seconds: number): Blob {
  // One byte per sample, so two seconds at 8000 samples take 16000 bytes behind the 44 of the
  // header.
  const size = Math.round(RATE * seconds)
  const view = new DataView(new ArrayBuffer(44 + size))
  const write = (at: number, text: string) => {
    for (let i = 0; i < text.length; i++) view.setUint8(at + i, text.charCodeAt(i))
  }
  write(0, "RIFF")
  // Counts what follows this field: 44 header bytes less the first 8, plus the samples.
  view.setUint32(4, 36 + size, true)
  write(8, "WAVEfmt ")
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, RATE, true)
  view.setUint32(28, RATE, true)
  view.setUint16(32, 1, true)
  view.setUint16(34, 8, true)
  write(36, "data")
  view.setUint32(40, size, true)
  // Eight-bit WAV samples are unsigned with silence at 128, so these swing between 108 and 148.
  for (let i = 0; i < size; i++) view.setUint8(44 + i, 128 + 20 * Math.sin(i / 3))
  return new Blob([view], { type: "audio/wav" })
}

export const mediaMessage = (id: number, payload: Partial<MediaPayload>, more: Partial<ChatMessage> = {}) =>
  chatMessage({
    id,
    payload: { t: "image", name: "", mime: "", text: "", ...payload } as MediaPayload,
    ...more,
  }) as ChatMessage & { payload: MediaPayload }
