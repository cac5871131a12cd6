import { useLayoutEffect } from "react"
import { pickMime } from "@/core/media/recorder-mime.ts"
import { useLocked } from "@/core/ui/use-locked.ts"

/** What a one-second slice of a recording is sent in; its first one begins a new stream. */
export type OnSlice = (data: ArrayBuffer, isFirst: boolean) => void

const SLICE_MS = 1000
const KEY_FRAME_MS = 2000

/** `pickRecorderMime("audio")`, `pickRecorderMime("video")`: for broadcasts. */
export const pickRecorderMime = (kind: "video" | "audio") =>
  pickMime(
    kind === "audio"
      ? ["audio/webm;codecs=opus", "audio/webm"]
      : ["video/webm;codecs=vp8,opus", "video/webm;codecs=vp9,opus", "video/webm"],
  )

/** Records one stream after another; what a replaced recorder still delivers is dropped. */
export function createSliceRecorder(options: MediaRecorderOptions, onSlice: OnSlice) {
  let current: MediaRecorder | null = null
  const stop = () => {
    const recorder = current
    current = null
    if (recorder && recorder.state !== "inactive") recorder.stop()
  }
  return {
    stop,
    start(stream: MediaStream) {
      stop()
      const settings = { ...options, videoKeyFrameIntervalDuration: KEY_FRAME_MS }
      const recorder = new MediaRecorder(stream, settings as MediaRecorderOptions)
      let isFirst = true
      // Reading takes its time: one slice waits for the one before it.
      let reading: Promise<unknown> = Promise.resolve()
      recorder.ondataavailable = ({ data }) => {
        if (data.size === 0) return
        const bytes = data.arrayBuffer()
        reading = reading.then(async () => {
          const slice = await bytes
          if (recorder !== current) return
          onSlice(slice, isFirst)
          isFirst = false
        })
      }
      current = recorder
      recorder.start(SLICE_MS)
    },
  }
}

/** Sends black and silence while the app is locked: nobody sees on the lock screen that the camera is on. */
export function useCaptured(stream: MediaStream | null, muted = false): void {
  const locked = useLocked()
  useLayoutEffect(() => {
    for (const track of stream?.getTracks() ?? []) track.enabled = !locked && !(muted && track.kind === "audio")
  }, [stream, muted, locked])
}
