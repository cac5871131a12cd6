import type { LiveKind } from "@contract/broadcasts.ts"
import { createStore } from "zustand/vanilla"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { createSliceRecorder, type Facing, pickRecorderMime, stopTracks, switchCamera } from "./capture.ts"

const SOUND = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }
const PICTURE = { width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30, max: 30 } }
const BITS = {
  audio: { audioBitsPerSecond: 64_000 },
  video: { audioBitsPerSecond: 64_000, videoBitsPerSecond: 1_400_000 },
}

interface LiveHostState {
  phase: "setup" | "starting" | "live"
  kind: LiveKind
  facing: Facing
  muted: boolean
  /** Milliseconds since 1970. */
  startedAt: number
  stream: MediaStream | null
}

interface Around {
  app: AppStore
  chatId: number
  toast: ShowToast
}

/** The host's side of a broadcast: camera, recorder and what the server is told. */
export function createLiveHost({ app, chatId, toast }: Around) {
  const chat = { chat_id: chatId }
  const store = createStore<LiveHostState>(() => ({
    phase: "setup",
    kind: "video",
    facing: "user",
    muted: false,
    startedAt: 0,
    stream: null,
  }))
  const { getState, setState } = store
  /** From the accepted start until the broadcast is over. */
  let started = false
  let closed = false
  let opening = 0
  let switching = false
  let recorder: ReturnType<typeof createSliceRecorder> | null = null
  const { request, emit } = app.getState()

  const ask = async (kind: LiveKind, facing: Facing) => {
    const video = kind === "video" && { facingMode: facing, ...PICTURE }
    const stream = await navigator.mediaDevices.getUserMedia({ audio: SOUND, video })
    if (closed) {
      stopTracks(stream)
      throw new DOMException("Closed meanwhile", "AbortError")
    }
    for (const track of stream.getAudioTracks()) track.enabled = !getState().muted
    return stream
  }

  const openCamera = async (kind: LiveKind) => {
    const turn = ++opening
    stopTracks(getState().stream)
    setState({ kind, stream: null })
    try {
      const stream = await ask(kind, getState().facing)
      if (turn === opening) setState({ stream })
      else stopTracks(stream)
    } catch (error) {
      const { name, message } = error as Error
      if (turn === opening && name !== "AbortError") toast(`Нет доступа к камере/микрофону: ${message}`, "error")
    }
  }

  const interrupted = () => {
    recorder?.stop()
    started = false
    setState({ phase: "setup" })
    toast("Трансляция прервалась", "error")
  }

  /** A new stream for the viewers' players: after a lost connection and with another camera. */
  const resume = async () => {
    const { ok } = await request<{ ok?: boolean }>("live:resume", chat)
    const { stream } = getState()
    if (!started) return
    if (ok && stream) recorder?.start(stream)
    else interrupted()
  }

  const end = () => {
    if (started) emit("live:stop", chat)
    started = false
    recorder?.stop()
  }

  let camera: Promise<void> | undefined

  return {
    ...store,

    open(kind: LiveKind) {
      camera = openCamera(kind)
    },

    async start(title: string) {
      const { kind, phase } = getState()
      const mime = pickRecorderMime(kind)
      if (phase !== "setup") return
      if (!mime) {
        return toast("Этот браузер не умеет вести трансляцию. Используйте приложение для Android или Chrome.", "error")
      }
      setState({ phase: "starting" })
      // It may still be asking the person.
      await camera
      const { stream } = getState()
      if (!stream) {
        setState({ phase: "setup" })
        return toast("Нет доступа к камере/микрофону", "error")
      }
      try {
        const answer = await request<{ error?: string }>("live:start", { ...chat, kind, title: title.trim(), mime })
        if (answer?.error) throw new Error(answer.error)
        started = true
        // Begun after the screen had closed.
        if (closed) return end()
        recorder = createSliceRecorder({ mimeType: mime, ...BITS[kind] }, (data) => {
          if (app.getState().connected) emit("live:chunk", { ...chat, data })
        })
        recorder.start(stream)
        setState({ phase: "live", startedAt: Date.now() })
      } catch (error) {
        if (closed) return emit("live:stop", chat)
        setState({ phase: "setup" })
        tellFailure(toast, error)
      }
    },

    /** The socket is back. A failed request is made good by the next one. */
    reconnected() {
      if (started && !switching) resume().catch(() => {})
    },

    async flip() {
      const { stream, facing, phase } = getState()
      if (!stream || switching || phase !== "live") return
      switching = true
      try {
        const next = facing === "user" ? "environment" : "user"
        recorder?.stop()
        const other = await switchCamera(stream, [facing, next], (side) => ask("video", side))
        setState(other)
        if (other.facing === facing) toast("Другая камера не открылась", "error")
        if (started) await resume()
      } catch (error) {
        tellFailure(toast, error)
        // Without an answer the next connection resumes; without a camera there is nothing to show.
        if (started && !getState().stream?.active) interrupted()
      } finally {
        switching = false
      }
    },

    mute() {
      const muted = !getState().muted
      for (const track of getState().stream?.getAudioTracks() ?? []) track.enabled = !muted
      setState({ muted })
    },

    close() {
      closed = true
      end()
      stopTracks(getState().stream)
    },
  }
}
