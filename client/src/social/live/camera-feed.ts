import { createStore } from "zustand/vanilla"
import { type Facing, stopTracks, switchCamera } from "@/core/media/cameras.ts"
import { createSliceRecorder, type OnSlice } from "./capture.ts"

interface Wiring {
  ask: (facing: Facing) => Promise<MediaStream>
  /** Asks the server to take a new recording: after a lost connection, and from another camera. False: it's over. */
  renew: () => Promise<boolean>
  /** The stream is over: nothing is recorded any more. */
  onOver: () => void
}

/** A camera and a microphone, recorded and sent on in slices across lost connections and changed cameras. */
export function createCameraFeed({ ask, renew, onOver }: Wiring) {
  const store = createStore(() => ({ stream: null as MediaStream | null, facing: "user" as Facing, muted: false }))
  const { getState, setState } = store
  let recorder: ReturnType<typeof createSliceRecorder> | null = null
  let closed = false
  let opening = 0
  let switching = false

  const checkOpen = () => {
    if (closed) throw new DOMException("Closed meanwhile", "AbortError")
  }
  const open = async (facing: Facing) => {
    checkOpen()
    const stream = await ask(facing)
    if (closed) stopTracks(stream)
    checkOpen()
    return stream
  }
  const stop = () => {
    recorder?.stop()
    recorder = null
  }
  const goOn = async () => {
    const mine = recorder
    const isTaken = await renew()
    const { stream } = getState()
    if (!mine || mine !== recorder) return
    if (isTaken && stream) return mine.start(stream)
    stop()
    onOver()
  }

  return {
    ...store,
    stop,
    isOn: () => recorder !== null,

    /** Opens the camera anew. */
    async open() {
      const turn = ++opening
      stopTracks(getState().stream)
      setState({ stream: null })
      const stream = await open(getState().facing)
      if (turn === opening) setState({ stream })
      else stopTracks(stream)
    },

    record(options: MediaRecorderOptions, onSlice: OnSlice) {
      checkOpen()
      const { stream } = getState()
      if (!stream) return
      recorder = createSliceRecorder(options, onSlice)
      recorder.start(stream)
    },

    /** The socket is back. A failed request is made good by the next time. */
    reconnected() {
      if (recorder && !switching) goOn().catch(() => {})
    },

    /** Returns whether there was another camera. */
    async flip(): Promise<boolean> {
      const { stream, facing } = getState()
      if (!stream || switching) return true
      switching = true
      try {
        const next = facing === "user" ? "environment" : "user"
        recorder?.stop()
        const other = await switchCamera(stream, [facing, next], open)
        setState(other)
        if (recorder) await goOn()
        return other.facing === next
      } catch (error) {
        // Without an answer the next connection goes on; without a camera there is nothing to show.
        if (recorder && !getState().stream?.active) {
          stop()
          onOver()
        }
        throw error
      } finally {
        switching = false
      }
    },

    mute: () => setState(({ muted }) => ({ muted: !muted })),

    close() {
      closed = true
      stop()
      stopTracks(getState().stream)
    },
  }
}
