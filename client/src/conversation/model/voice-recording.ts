import { recorderMime } from "../shared/videos.ts"

const SLICE_MS = 250
const BITS_PER_SEC = 24_000

export interface VoiceRecording {
  startedAt: number
  /** The sound and its length. Resolves by itself when the microphone is taken away. */
  result: Promise<{ blob: Blob; ms: number }>
  stop(): void
}

const release = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop()
}

/** Null when nobody wants it any more once the microphone is there. */
export async function recordVoice(isWanted: () => boolean): Promise<VoiceRecording | null> {
  const audio = { echoCancellation: true, noiseSuppression: true }
  const stream = await navigator.mediaDevices.getUserMedia({ audio })
  try {
    if (!isWanted()) {
      release(stream)
      return null
    }
    const mimeType = recorderMime("voice")
    const recorder = new MediaRecorder(stream, mimeType ? { mimeType, audioBitsPerSecond: BITS_PER_SEC } : undefined)
    const parts: Blob[] = []
    recorder.ondataavailable = ({ data }) => data.size > 0 && parts.push(data)
    const startedAt = Date.now()
    const result = new Promise<{ blob: Blob; ms: number }>((resolve) => {
      recorder.onstop = () => {
        release(stream)
        const [type] = (recorder.mimeType || mimeType || "audio/webm").split(";")
        resolve({ blob: new Blob(parts, { type }), ms: Date.now() - startedAt })
      }
    })
    recorder.start(SLICE_MS)
    return { startedAt, result, stop: () => recorder.state !== "inactive" && recorder.stop() }
  } catch (error) {
    release(stream)
    throw error
  }
}
