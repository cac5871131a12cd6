/*
 * Turns changes of the call store into sound and a deadline. An outgoing call gets its ringback
 * from the subscription, an incoming one gets its ring through start(), and both share one timer.
 * stopTone holds the way to silence whatever plays now, so stop() ends either kind.
 */
import type { CallInvite } from "@contract/calls.ts"
import type { StoreApi } from "zustand/vanilla"
import { stopRing } from "@/core/native/native.ts"
import { shownName } from "@/core/ui/person.ts"
import { createTimers } from "../media/call-media.ts"
import { ring } from "../media/ringing.ts"
import { startRingback } from "../media/tones.ts"
import type { CallView } from "./call-state.ts"

const RING_MS = 45_000

/** What a call sounds like until somebody answers. Nobody waits for that longer than a while. */
export function createRinger(store: StoreApi<CallView>, onUnanswered: () => void) {
  const timers = createTimers()
  let stopTone = () => {}

  function stop() {
    stopTone()
    stopTone = () => {}
    void stopRing()
  }
  store.subscribe(({ call }, { call: old }) => {
    if (call === old) return
    const status = call?.status
    if (status === "ringing-in" || status === "ringing-out") timers.set("ring", RING_MS, onUnanswered)
    else timers.clear("ring")
    // A call object replaced while its status stays the same must not start a second ringback over
    // the first.
    if (status === old?.status) return
    if (status === "ringing-out") stopTone = startRingback()
    else if (status !== "ringing-in") stop()
  })
  return {
    start({ from_user, call_type: callType, chat_id: chatId, call_id: callId }: CallInvite) {
      stop()
      const body = callType === "video" ? "Видеозвонок" : "Звонит…"
      stopTone = ring({ title: shownName(from_user), body, chatId, callType, callId })
    },
    /** Also what the phone rings for without this page. */
    stop,
  }
}
