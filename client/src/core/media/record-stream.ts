import { sleep } from "../base/async.ts"
import { recorderMime } from "./recorder-mime.ts"
import { withSoundMarks } from "./webm.ts"

const SLICE_MS = 250
const FIRST_SLICE_MS = 10_000

export interface Recording {
  /** Milliseconds since 1970. */
  startedAt: number
  /** Resolves also when the camera or the microphone is taken away. */
  ended: Promise<unknown>
  /** Both give the stream's tracks back. */
  drop(): void
  /** The blob may be empty, when the device recorded nothing. */
  stop(): Promise<{ blob: Blob; ms: number }>
}

export function recordStream(
  stream: MediaStream,
  kind: "video" | "voice",
  bits: Pick<MediaRecorderOptions, "audioBitsPerSecond" | "videoBitsPerSecond">,
): Recording {
  const mimeType = recorderMime(kind)
  const recorder = new MediaRecorder(stream, mimeType ? { mimeType, ...bits } : undefined)
  const parts: Blob[] = []
  const begun = new Promise<void>((resolve) => {
    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return
      parts.push(data)
      resolve()
    }
  })
  const ended = new Promise((resolve) => {
    recorder.onstop = resolve
  })
  const drop = () => {
    if (recorder.state !== "inactive") recorder.stop()
    for (const track of stream.getTracks()) track.stop()
  }
  const startedAt = Date.now()
  recorder.start(SLICE_MS)
  return {
    startedAt,
    ended,
    drop,
    async stop() {
      const ms = Date.now() - startedAt
      for (const track of stream.getAudioTracks()) track.enabled = false
      // A slow phone writes nothing for the first second or two: stopped before, it would have nothing at all.
      await Promise.race([begun, ended, sleep(FIRST_SLICE_MS)])
      drop()
      await ended
      const [type] = (recorder.mimeType || mimeType || (kind === "voice" ? "audio/webm" : "video/webm")).split(";")
      return { blob: await withSoundMarks(new Blob(parts, { type })), ms }
    },
  }
}
