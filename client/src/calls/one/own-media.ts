import { shownName } from "@/core/ui/person.ts"
import { getCallMedia } from "../media/call-media.ts"
import { type Capture, createCapture } from "../media/capture.ts"
import type { CurrentCall, Talk } from "./current-call.ts"

const stopAll = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop()
}

/** One's own voice, face and screen in a call between two. */
export function createOwnMedia({ store, view, update, isOn, talk, send, audio }: CurrentCall) {
  function open(mine: Talk, stream: MediaStream): Capture {
    mine.capture = createCapture(stream, {
      async send(kind, track) {
        const { call } = view()
        // In a voice call "call:video" tells of the picture's end; a camera that rests for a while needs an offer.
        const told = call?.call_type === "audio" && !call.myVideo
        await mine.link.send(kind, track, stream, told)
      },
      show(patch) {
        if (!isOn(mine)) return
        update(patch)
        // In a voice call: the camera went by itself.
        if (!patch.camOff || !view().call?.myVideo) return
        update({ myVideo: false })
        tellVideo()
      },
      publish: (localStream) => isOn(mine) && store.setState({ localStream }),
      log: mine.diag.log,
    })
    if (view().call?.call_type === "video" && !mine.capture.camera()) update({ camOff: true })
    return mine.capture
  }
  /** In a voice call the tracks alone don't tell whether there is a picture. */
  function tellVideo() {
    const { call_type, myVideo, screen } = view().call ?? {}
    const wasTold = myVideo !== undefined || screen !== undefined
    if (call_type === "audio" && wasTold) send("call:video", { on: Boolean(myVideo || screen) })
  }
  /** A look at oneself before the answer. Other tabs ring as well: their camera waits until somebody looks there. */
  function lookAtOneself(mine: Talk) {
    if (!isOn(mine) || mine.capture) return
    if (document.hidden) {
      return document.addEventListener("visibilitychange", () => lookAtOneself(mine), { once: true })
    }
    getCallMedia(true).then(
      (stream) => {
        if (isOn(mine) && !mine.capture && stream.getVideoTracks().length > 0) open(mine, stream)
        else stopAll(stream)
      },
      () => {},
    )
  }
  // The system can end a screen as well.
  store.subscribe(({ call }, { call: old }) => {
    if (!call || !old || Boolean(call.screen) === Boolean(old.screen)) return
    if (call.call_type === "audio" && !call.myVideo) send("call:video", { on: call.screen === true })
  })

  return {
    /** The microphone, and the camera of a video call; null when the call ended meanwhile. */
    async take(mine: Talk, opening: Promise<MediaStream>): Promise<Capture | null> {
      const stream = await opening
      if (!isOn(mine)) {
        stopAll(stream)
        return null
      }
      // The look at oneself may have opened meanwhile.
      if (mine.capture && mine.capture.stream !== stream) stopAll(stream)
      const capture = mine.capture ?? open(mine, stream)
      window.__vmCallBypass = true
      void audio.begin({ video: view().call?.call_type === "video", title: shownName(mine.peer) })
      await capture.applySavedVoiceMask(mine.mask)
      return isOn(mine) ? capture : null
    },
    lookAtOneself,

    /** In a voice call. */
    async showFace(on: boolean): Promise<void> {
      const { call } = view()
      const mine = talk()
      if (!mine?.capture || call?.status !== "active") return
      if (!call.canVideo) throw new Error("Видео включится, когда собеседник обновит приложение")
      if (call.screen) throw new Error("Сначала остановите показ экрана")
      if (!on) update({ myVideo: false })
      await (on ? mine.capture.addCamera() : mine.capture.dropCamera())
      if (!isOn(mine)) return
      update({ myVideo: on })
      send("call:video", { on })
      mine.diag.log(`video:${on ? "on" : "off"}`)
      if (on || !view().call?.peerVideo) void audio.setVideo(on)
    },
    async shareScreen(on: boolean): Promise<void> {
      const { call } = view()
      const mine = talk()
      if (!mine?.capture || call?.status !== "active") return
      if (on && call.call_type === "audio" && !call.canVideo) {
        throw new Error("Показ экрана включится, когда собеседник обновит приложение")
      }
      await mine.capture.shareScreen(on)
    },
    tellVideo,
  }
}

export type OwnMedia = ReturnType<typeof createOwnMedia>
