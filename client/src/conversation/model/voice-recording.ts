import { type Recording, recordStream } from "../shared/record-stream.ts"

/** Records the microphone. Null when nobody wants it any more once the microphone is there. */
export async function recordVoice(isWanted: () => boolean): Promise<Recording | null> {
  const audio = { echoCancellation: true, noiseSuppression: true }
  const stream = await navigator.mediaDevices.getUserMedia({ audio })
  const release = () => {
    for (const track of stream.getTracks()) track.stop()
  }
  try {
    if (isWanted()) return recordStream(stream, "voice", { audioBitsPerSecond: 24_000 })
  } catch (error) {
    release()
    throw error
  }
  release()
  return null
}
