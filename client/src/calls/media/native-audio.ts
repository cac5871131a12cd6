import {
  hasCallSession,
  onCallSessionEvent,
  setCallSpeaker,
  startCallSession,
  stopCallSession,
} from "@/core/native/native.ts"
import { createTimers } from "./call-media.ts"
import { beginIosCallAudio, IS_IOS_NATIVE, onIosRouteChange, setIosSpeaker, stopIosCallAudio } from "./ios-route.ts"

/** Where a call sounds, as the phone shells tell. */
export interface AudioRoute {
  /** Missing: nobody has told, and nothing can be chosen. */
  speaker?: boolean
  wired?: boolean
  bluetooth?: boolean
  earpiece?: boolean
}

interface Host {
  show(route: AudioRoute & { pip?: boolean }): void
  /** The person ended the call in the phone's notification. */
  hangup(): void
  log?(step: string): void
}

/** Whether the sound's way can be chosen here at all. */
export const hasNativeRoute = () => hasCallSession() || IS_IOS_NATIVE

/** What the phone shells do for the sound of a call; in any other host it does nothing. */
export function createNativeAudio({ show, hangup, log }: Host) {
  const timers = createTimers()
  let begun = false
  let title = ""
  let video = false
  let speaker: boolean | undefined

  const showRoute = (route: AudioRoute | null) => {
    if (!route || !begun) return
    speaker = route.speaker
    show(route)
  }
  const stops = [
    onCallSessionEvent("route", showRoute),
    onCallSessionEvent("pip", ({ active }) => begun && show({ pip: active })),
    onCallSessionEvent("hangup", () => begun && hangup()),
    onIosRouteChange(showRoute),
  ]

  return {
    async begin(call: { video: boolean; title: string; speaker?: boolean }) {
      begun = true
      video = call.video
      title = call.title
      speaker = call.speaker
      if (IS_IOS_NATIVE) return showRoute(await beginIosCallAudio({ video, speaker, log }))
      const route = await startCallSession({ video, title })
      if (!route || !begun) return
      const wanted = call.speaker
      const changed = wanted !== undefined && wanted !== route.speaker ? await setCallSpeaker(wanted) : null
      showRoute(changed ?? route)
    },
    /** A call before this one has left its session on: it ends with this call, even if that never begins. */
    takeOver() {
      begun = true
    },
    /** Some phones change the way again when the sound begins. */
    settle() {
      if (!begun || !hasCallSession()) return
      for (const ms of [400, 2000]) {
        timers.set(`speaker${ms}`, ms, () => void (begun && speaker !== undefined && setCallSpeaker(speaker)))
      }
    },
    stopSettling: timers.clearAll,
    /** A picture is looked at with the phone in the hand. */
    async setVideo(on: boolean) {
      if (!begun || on === video) return
      video = on
      if (IS_IOS_NATIVE) {
        if (on) showRoute(await setIosSpeaker(true).catch(() => null))
        return
      }
      if (!hasCallSession()) return
      const loud = on || speaker === true
      const route = await startCallSession({ video: on, title })
      showRoute((loud ? await setCallSpeaker(true) : null) ?? route)
    },
    async toggleSpeaker() {
      if (!begun || !hasNativeRoute()) return
      const before = speaker
      const wanted = !speaker
      showRoute({ speaker: wanted })
      if (!IS_IOS_NATIVE) return showRoute(await setCallSpeaker(wanted))
      try {
        showRoute(await setIosSpeaker(wanted))
      } catch (error) {
        showRoute({ speaker: before })
        throw error
      }
    },
    /** `handOver`: the call goes on as another one, which takes the sound with it. */
    end({ handOver = false } = {}) {
      timers.clearAll()
      const was = begun
      begun = false
      if (handOver) return
      if (was) void stopCallSession()
      stopIosCallAudio()
    },
    stop() {
      for (const stop of stops) stop()
    },
  }
}
