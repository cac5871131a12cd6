import type { LiveKind } from "@contract/broadcasts.ts"
import { createStore } from "zustand/vanilla"
import { sleep } from "@/core/base/async.ts"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { createCameraFeed } from "./camera-feed.ts"
import { pickRecorderMime } from "./capture.ts"

const SOUND = { echoCancellation: true, noiseSuppression: true, autoGainControl: true }
const PICTURE = { width: { ideal: 1280 }, height: { ideal: 720 }, frameRate: { ideal: 30, max: 30 } }
const BITS = {
  audio: { audioBitsPerSecond: 64_000 },
  video: { audioBitsPerSecond: 64_000, videoBitsPerSecond: 1_400_000 },
}

interface LiveHostState {
  phase: "setup" | "starting" | "live"
  kind: LiveKind
  /** Milliseconds since 1970. */
  startedAt: number
}

interface Around {
  app: AppStore
  chatId: number
  toast: ShowToast
}

/** The host's side of a broadcast: what is recorded, and what the server is told. */
export function createLiveHost({ app, chatId, toast }: Around) {
  const chat = { chat_id: chatId }
  const store = createStore<LiveHostState>(() => ({ phase: "setup", kind: "video", startedAt: 0 }))
  const { getState, setState } = store
  const { request, emit } = app.getState()
  let closed = false
  const backToSetup = () => {
    setState({ phase: "setup" })
    toast("Трансляция прервалась", "error")
  }

  const feed = createCameraFeed({
    ask(facingMode) {
      const video = getState().kind === "video" && { facingMode, ...PICTURE }
      return navigator.mediaDevices.getUserMedia({ audio: SOUND, video })
    },
    async renew() {
      for (;;) {
        try {
          return (await request("live:resume", chat)).ok === true
        } catch (error) {
          // The next connection asks again. On this one nobody else would: the host would speak to nobody.
          if (closed || !app.getState().connected) throw error
          await sleep(1000)
        }
      }
    },
    onOver: backToSetup,
  })

  // The viewers would hear the phone.
  const stopListening = listen("vm:talk-begins", () => void (feed.getState().muted || feed.mute()))

  let camera: Promise<void> | undefined
  let isRefused = false
  const open = (kind: LiveKind) => {
    setState({ kind })
    isRefused = false
    camera = feed.open().catch(({ name, message }: Error) => {
      if (name === "AbortError") return
      isRefused = true
      toast(`Нет доступа к камере/микрофону: ${message}`, "error")
    })
  }

  return {
    ...store,
    feed,
    open,

    async start(title: string) {
      const { kind, phase } = getState()
      const mimeType = pickRecorderMime(kind)
      if (phase !== "setup") return
      if (!mimeType) {
        return toast("Этот браузер не умеет вести трансляцию. Используйте приложение для Android или Chrome.", "error")
      }
      setState({ phase: "starting" })
      // A camera that died in the last broadcast is opened anew, and so is one that was refused: it may be allowed by
      // now.
      if (isRefused || feed.getState().stream?.active === false) open(kind)
      // The browser may still be asking the person for it.
      await camera
      if (closed) return
      if (!feed.getState().stream) return setState({ phase: "setup" })
      let refused = false
      try {
        const wish = { ...chat, kind, title: title.trim(), mime: mimeType }
        const answer = await request("live:start", wish)
        refused = Boolean(answer?.error)
        if (refused) throw new Error(answer.error)
        feed.record({ mimeType, ...BITS[kind] }, (data) => {
          if (app.getState().connected) emit("live:chunk", { ...chat, data })
        })
        setState({ phase: "live", startedAt: Date.now() })
      } catch (error) {
        // It may have begun all the same: its answer was lost, or came after the screen had closed.
        if (!refused) emit("live:stop", chat)
        if (closed) return
        setState({ phase: "setup" })
        tellFailure(toast, error)
      }
    },

    /** The broadcast goes on from another tab or device, or the server has ended it. */
    ended() {
      if (!feed.isOn()) return
      feed.stop()
      backToSetup()
    },

    async flip() {
      try {
        if (!(await feed.flip())) toast("Другая камера не открылась", "error")
      } catch (error) {
        // No camera came back, which the server can't know.
        if (!feed.isOn()) emit("live:stop", chat)
        tellFailure(toast, error)
      }
    },

    close() {
      closed = true
      stopListening()
      if (feed.isOn()) emit("live:stop", chat)
      feed.close()
    },
  }
}
