/*
 * Turns the service's call events into steps of the current call, of the waiting one, or of a new
 * incoming one. Each handler first finds out whom the event is about, because signals can come
 * late, twice, or for a call that is already over here. The waiting call is asked before the
 * current one where both could be meant, so its caller cannot disturb the running talk.
 * Descriptions and candidates go on to the peer link, while refusals and hangups end the call
 * through the current call's own methods.
 */
import type { CallEvents, CallInvite } from "@contract/calls.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { writeIceCache } from "@/core/net/ice-cache.ts"
import { hearCalls } from "../media/call-events.ts"
import { hasSendrecvVideo } from "../media/call-media.ts"
import type { createNativeActions } from "../media/native-actions.ts"
import { playBusyTone } from "../media/tones.ts"
import type { CurrentCall, Talk } from "./current-call.ts"
import type { WaitingCall } from "./waiting-call.ts"

interface Host {
  current: CurrentCall
  second: WaitingCall
  actions: ReturnType<typeof createNativeActions>
  isBusyElsewhere(): boolean
  onIncomingCall(invite: CallInvite): void
}

/** What the service tells of calls between two. */
export function hearSignals(app: AppStore, { current, second, actions, isBusyElsewhere, onIncomingCall }: Host) {
  const { emit, on } = app.getState()
  const { view, update, isOn, isOver, isWith, hasFailed } = current

  /** An invitation of the person with whom a call exists. False: it begins a new one. */
  function joinRunning(mine: Talk, invite: CallInvite): boolean {
    const { call } = view()
    const { offer, ice = [] } = invite
    if (mine.isCaller && !mine.answered && call?.status !== "failed") {
      // Both call at once: the smaller id keeps its call.
      if (app.getState().user.id < mine.peer.id) return true
      const sameKind = call?.call_type === invite.call_type
      current.release("replaced")
      // Must follow the release, which reports `onReleased`, where held presses are dropped. With
      // different kinds nothing is held.
      if (sameKind) actions.hold("accept", invite.chat_id)
      return false
    }
    // A missing description on either side counts as the same, so only two differing offers prove
    // a new call.
    const same = !offer.sdp || !call?.offer?.sdp || call.offer.sdp === offer.sdp
    if (!mine.isCaller && (call?.status === "ringing-in" || same)) {
      if (call?.status === "ringing-in") update({ offer, call_id: invite.call_id ?? call.call_id })
      // Before the connection opens the link queues these, and applies them once the offer is set.
      if (!mine.link.pc()) for (const candidate of ice) void mine.link.addCandidate(candidate)
      return true
    }
    // A different offer after the answer, or an invitation from somebody this side had called and
    // reached: the old call is stale, and the caller treats the invitation as new.
    current.release("replaced")
    return false
  }

  return hearCalls<CallEvents>(on, {
    "call:incoming"(invite) {
      writeIceCache(invite.ice_servers)
      const { waiting, call } = view()
      const from = invite.from_user.id
      const talk = current.talk()
      // A repeated invitation from the one who waits belongs here. Further down it would be
      // answered with busy, because somebody is already waiting.
      if (second.from(from)) return second.begin(invite)
      if (talk?.peer.id === from) {
        if (joinRunning(talk, invite)) return
      } else if (talk || isBusyElsewhere()) {
        // Only one caller can wait, and none while the current call itself still rings here.
        if (waiting || (!isBusyElsewhere() && call?.status === "ringing-in"))
          return emit("call:busy", { to_user_id: from, call_id: invite.call_id })
        talk?.diag.log("waiting")
        return second.begin(invite)
      }
      onIncomingCall(invite)
    },
    async "call:accepted"({ from_user, answer }) {
      const mine = current.talk()
      if (isOver(from_user?.id) || !mine?.isCaller || !answer) return
      try {
        // Set before the await, so that a late rejection or busy signal arriving meanwhile finds
        // the call answered and leaves it alone.
        mine.answered = true
        if (!(await mine.link.applyAnswer(answer)) || !isOn(mine)) return
        mine.diag.log("answered")
        // Read after the await: the connection may already stand, and "connecting" would set an
        // active call back.
        const isActive = view().call?.status === "active"
        update({ canVideo: hasSendrecvVideo(answer.sdp), ...(!isActive && { status: "connecting" }) })
        mine.link.armWatchdog()
      } catch (error) {
        console.warn("[call] answer", error)
        // The call is not given up yet. By the watchdog alone, tries follow at 15, 30 and 45
        // seconds, and failure at 60.
        mine.link.armWatchdog()
      }
    },
    "call:sdp"({ description, restart, tracks, from_user_id }) {
      const talk = current.talk()
      if (isOver(from_user_id) || !talk) return
      if (restart) {
        // Only the caller makes offers, so a request that reaches the callee is dropped.
        if (talk.isCaller) talk.link.onAsked(tracks === true)
      } else if (description) {
        talk.link.applyDescription(description).catch((error) => console.warn("[call] sdp", error))
      }
    },
    "call:ringing"({ online, to_user_id }) {
      const talk = current.talk()
      if (!talk?.isCaller || !isWith(to_user_id)) return
      talk.diag.log(online ? "peer-online" : "peer-offline")
      if (view().call?.status === "ringing-out") update({ peerOnline: online })
    },
    "call:video"({ on, from_user_id }) {
      const talk = current.talk()
      if (!talk?.link.pc() || !isWith(from_user_id)) return
      talk.diag.log(`peer-video:${on ? "on" : "off"}`)
      update({ peerVideo: on })
      // The sound leaves its video mode only when neither side shows a picture.
      if (!on && !view().call?.myVideo) void current.audio.setVideo(false)
    },
    "call:rejected"({ from_user }) {
      const talk = current.talk()
      // One that comes late, from another of their tabs, must not end the running call.
      if (!talk?.isCaller || talk.answered || !isWith(from_user?.id)) return
      playBusyTone()
      current.end("peer-rejected")
    },
    "call:busy"({ from_user }) {
      const mine = current.talk()
      if (!mine?.isCaller || mine.answered || !isWith(from_user?.id)) return
      mine.diag.log("peer-busy")
      playBusyTone()
      current.showFailure(mine, "peer-busy", "Абонент разговаривает — позвоните позже", 2800)
    },
    "call:denied"({ to_user_id, ...refusal }) {
      // Stricter than `isWith`, which also accepts a missing id: `deny` reads the call's record
      // and needs one to exist.
      if (view().call && current.talk()?.peer.id === to_user_id) current.deny(refusal)
    },
    "call:hangup"({ from_user }) {
      const waiting = second.from(from_user?.id)
      if (waiting) {
        actions.forget(waiting.chat_id)
        return void second.end()
      }
      if (!isWith(from_user?.id) || hasFailed()) return
      // Also without a call: the phone may ring for one that the page never heard of, and have been answered.
      if (!current.talk()) actions.forget()
      current.end("peer-hangup")
    },
    "call:taken"({ from_user_id }) {
      const talk = current.talk()
      if (!from_user_id) return
      if (second.from(from_user_id)) return void second.end()
      if (!talk || talk.peer.id !== from_user_id || talk.isCaller || talk.link.isConnected()) return
      if (hasFailed()) return
      talk.diag.log("taken-elsewhere")
      current.end("taken")
    },
    "call:moved"({ from_user, chat_id, call_type }) {
      // The negated comparison also turns away a missing chat id, which `chat_id >= 0` would let
      // through.
      if (current.talk()?.peer.id !== from_user?.id || view().call?.status !== "active" || !(chat_id < 0)) return
      current.moveTo({ chat_id, call_type })
    },
    "call:ice"({ candidate, from_user_id }) {
      if (!candidate) return
      const waiting = second.from(from_user_id)
      const talk = current.talk()
      if (waiting) second.addCandidate(waiting, candidate)
      else if (talk && isWith(from_user_id)) void talk.link.addCandidate(candidate)
    },
  })
}
