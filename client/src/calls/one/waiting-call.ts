import type { CallInvite, Candidate } from "@contract/calls.ts"
import type { StoreApi } from "zustand/vanilla"
import { createTimers } from "../media/call-media.ts"
import { startWaitingTone } from "../media/tones.ts"
import type { CallView } from "./call-state.ts"

const WAITING_MS = 50_000
const MOST_ICE = 80

/** A second call during the first one: it is heard by a tone, until the person decides or its time is over. */
export function createWaitingCall(store: StoreApi<CallView>) {
  const timers = createTimers()
  let stopTone = () => {}

  function show(waiting: CallInvite | null) {
    const had = store.getState().waiting !== null
    store.setState({ waiting })
    if (waiting) timers.set("waiting", WAITING_MS, () => show(null))
    else timers.clear("waiting")
    if (had === (waiting !== null)) return
    stopTone()
    stopTone = waiting ? startWaitingTone() : () => {}
  }

  /** The one that waits, if it is this person's. */
  const from = (userId: number | undefined): CallInvite | null => {
    const { waiting } = store.getState()
    return waiting?.from_user.id === userId ? waiting : null
  }
  return {
    from,
    /** Called again, the same person adds to what is known. */
    begin(invite: CallInvite) {
      const known = from(invite.from_user.id)
      const ice = [...(known?.ice ?? []), ...(invite.ice ?? [])].slice(-MOST_ICE)
      show({ ...invite, offer: invite.offer ?? known?.offer, ice })
    },
    addCandidate(waiting: CallInvite, candidate: Candidate) {
      const { ice = [] } = waiting
      if (ice.length < MOST_ICE) store.setState({ waiting: { ...waiting, ice: [...ice, candidate] } })
    },
    /** Ends the wait, and returns who waited. */
    end(): CallInvite | null {
      const { waiting } = store.getState()
      show(null)
      return waiting
    },
  }
}

export type WaitingCall = ReturnType<typeof createWaitingCall>
