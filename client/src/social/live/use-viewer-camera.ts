/*
 * Opens the viewer's camera, records it in slices and emits them to the chat, with an event when
 * the camera goes on and off. Start and stop share a turn counter and the running recorder with
 * its stream. The stream is also kept as state, which feeds the preview and the `on` flag.
 */
import { useEffect, useEffectEvent, useRef, useState } from "react"
import { stopTracks } from "@/core/media/cameras.ts"
import { pickMime } from "@/core/media/recorder-mime.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { createSliceRecorder, useCaptured } from "./capture.ts"

const TYPES = ["video/webm;codecs=vp8", "video/webm;codecs=vp9", "video/webm"]
const PICTURE = {
  facingMode: "user",
  width: { ideal: 640 },
  height: { ideal: 480 },
  frameRate: { ideal: 24, max: 30 },
}

/** The viewer's own camera in a private. */
export function useViewerCamera(chatId: number) {
  const app = useAppStore()
  const [stream, setStream] = useState<MediaStream | null>(null)
  const previewRef = useRef<HTMLVideoElement>(null)
  const running = useRef<{ recorder: ReturnType<typeof createSliceRecorder>; stream: MediaStream }>(undefined)
  /** Rises with each start and stop: a camera that opens late finds out that it isn't wanted any more. */
  const turn = useRef(0)
  const { emit } = app.getState()
  useCaptured(stream)

  const stop = () => {
    // Raised even when nothing runs yet, since a start may still be waiting for the camera.
    turn.current++
    const { recorder, stream } = running.current ?? {}
    if (!recorder || !stream) return
    running.current = undefined
    recorder.stop()
    stopTracks(stream)
    emit("live:pcam", { chat_id: chatId, on: false })
    setStream(null)
  }

  const start = async () => {
    const mimeType = pickMime(TYPES)
    if (!mimeType) throw new Error("Этот браузер не может передать камеру")
    const mine = ++turn.current
    const stream = await navigator.mediaDevices.getUserMedia({ video: PICTURE })
    // A stop or another start came during the wait. The new stream has no other holder, so its
    // tracks are stopped here.
    if (mine !== turn.current) return stopTracks(stream)
    // The first slice also carries the type of the recording.
    const recorder = createSliceRecorder({ mimeType, videoBitsPerSecond: 500_000 }, (data, isFirst) =>
      emit("live:pchunk", { chat_id: chatId, data, ...(isFirst && { first: true, mime: mimeType }) }),
    )
    running.current = { recorder, stream }
    recorder.start(stream)
    emit("live:pcam", { chat_id: chatId, on: true })
    setStream(stream)
  }

  useEffect(() => {
    if (previewRef.current) previewRef.current.srcObject = stream
  }, [stream])

  // Lets the cleanup at unmounting call the latest `stop` without running at every drawing.
  const stopAtLast = useEffectEvent(stop)
  useEffect(() => () => stopAtLast(), [])

  return { on: stream !== null, start, stop, previewRef }
}
