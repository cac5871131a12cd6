import type { CallInvite, CallKind, CallRefusal } from "@contract/calls.ts"
import type { ClientEvents } from "@contract/events.ts"
import type { User } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { endCallKit } from "@/core/notifications/callkit.ts"
import { type CallDiag, createCallDiag } from "../media/call-diag.ts"
import { createTimers, fetchIceServers } from "../media/call-media.ts"
import type { Capture } from "../media/capture.ts"
import { createNativeAudio } from "../media/native-audio.ts"
import type { MaskKind } from "../shared/voice-mask.ts"
import type { CallMoved, CallState, CallView } from "./call-state.ts"
import { createPeerLink, type PeerLink, type TellPeer } from "./peer-link.ts"
import { createRinger } from "./ringer.ts"
import { probeSignalling } from "./signalling.ts"

const ENDED_MS = 60_000

/** One call, from its first press or ring to its end. After every await: is it still the one? */
export interface Talk {
  peer: User
  isCaller: boolean
  /** An answer was given or taken: it rings no more. */
  answered: boolean
  diag: CallDiag
  link: PeerLink
  capture: Capture | null
  /** Chosen before there was a microphone. */
  mask?: MaskKind | null
  /** Made while it rings here. */
  warm: { servers: CallInvite["ice_servers"]; at: number; pc: RTCPeerConnection | null } | null
}

interface Host {
  /** Both sides know the other's tracks. What they can't tell is said now. */
  onAgreed(): void
  /** The call is released, whatever follows: no press on the phone's own call screen may be kept for the next one. */
  onReleased(chatId: number): void
  /** It goes on as a group call, which takes over the sound and what the phone shows. */
  onMoved(to: CallMoved): void
  /** It is over, and nothing has taken its place. */
  onFree(): void
}

/** The call that there is now: how it begins, what is shown and said of it, and how it ends. */
export function createCurrentCall(app: AppStore, { onAgreed, onReleased, onMoved, onFree }: Host) {
  const { emit, request } = app.getState()
  const store = createStore<CallView>(() => ({
    call: null,
    localStream: null,
    remoteStream: null,
    denied: null,
    waiting: null,
  }))
  const timers = createTimers()
  let talk: Talk | null = null
  /** With whom this page has just talked. */
  let last = { peer: 0, at: 0 }

  const view = store.getState
  const update = (patch: Partial<CallState>) =>
    store.setState(({ call }) => (call ? { call: { ...call, ...patch } } : {}))
  const isOn = (mine: Talk) => talk === mine
  const send: TellPeer = (event, data) => {
    if (talk) emit(event, { to_user_id: talk.peer.id, ...data } as ClientEvents[typeof event])
  }
  /** Said over a connection that has died unnoticed, the end is said again: the other side would wait for nobody. */
  function sendEnd<K extends "call:hangup" | "call:reject">(event: K, data: Omit<ClientEvents[K], "to_user_id">) {
    const over = talk
    if (!over) return
    send(event, data)
    void probeSignalling(request, over.diag.log).then((result) => {
      const payload = { to_user_id: over.peer.id, ...data } as ClientEvents[K]
      if (result === "back" && talk?.peer.id !== over.peer.id) emit(event, payload)
    })
  }
  /** Names the call: sent late, over a new connection, it must not refuse the next one. */
  const refuse = () => sendEnd("call:reject", { call_id: view().call?.call_id })

  const ringer = createRinger(store, () => (view().call?.status === "ringing-out" ? hangup() : reject()))
  const audio = createNativeAudio({
    show: update,
    hangup: () => hangup(),
    log: (step) => talk?.diag.log(step),
  })
  store.subscribe(({ call }, { call: old }) => {
    if (call?.status === old?.status) return
    if (call?.status === "active") audio.settle()
    else audio.stopSettling()
  })

  function begin(peer: User, isCaller: boolean, record: Omit<CallState, "peer" | "muted" | "camOff">): Talk {
    const diag = createCallDiag(isCaller ? "caller" : "callee", peer.id)
    const link = createPeerLink({
      isCaller,
      diag,
      emit: (event, data) => isOn(mine) && send(event, data),
      fetchServers: () => fetchIceServers(undefined, request),
      onStream: (remoteStream) => isOn(mine) && store.setState({ remoteStream }),
      onAgreed: () => isOn(mine) && onAgreed(),
      onConnected(emoji) {
        if (!isOn(mine)) return
        const { since = Date.now(), emoji: before } = view().call ?? {}
        update({ status: "active", since, reconnecting: false, emoji: emoji ?? before })
      },
      onRestart: () => void probeSignalling(request, diag.log),
      onRoute: (route) => isOn(mine) && update({ route }),
      onLost: () => isOn(mine) && update({ reconnecting: view().call?.status === "active" }),
      onQuality(weak, weakLong) {
        const { call } = view()
        if (!isOn(mine) || call?.status !== "active") return
        if (Boolean(call.weak) !== weak || Boolean(call.weakLong) !== weakLong) update({ weak, weakLong })
      },
      onFailed: () => isOn(mine) && fail(mine),
    })
    const mine: Talk = { peer, isCaller, answered: false, diag, link, capture: null, warm: null }
    talk = mine
    store.setState({ call: { ...record, peer, muted: false, camOff: false }, denied: null })
    return mine
  }

  function fail(mine: Talk) {
    sendEnd("call:hangup", {})
    const text = mine.diag.failureText()
    mine.diag.send("failed", text, mine.link.restarts())
    showFailure(mine, "failed", text)
  }
  /** The text stands for a moment, then the call goes. */
  function showFailure(mine: Talk, reason: string, failReason: string, ms = 3500) {
    mine.link.close()
    mine.capture?.close()
    update({ status: "failed", failReason })
    timers.set("failed", ms, () => isOn(mine) && end(reason))
  }

  function release(reason: string, moved: CallMoved | null = null) {
    const over = talk
    talk = null
    if (over && !moved && (over.isCaller || over.answered)) last = { peer: over.peer.id, at: Date.now() }
    over?.diag.send("ended", reason, over.link.restarts())
    const { call } = view()
    if (call) onReleased(call.chat_id)
    if (call && !moved) void endCallKit(call.chat_id, call.call_id)
    timers.clearAll()
    audio.end({ handOver: moved !== null })
    over?.warm?.pc?.close()
    over?.link.close()
    over?.capture?.close()
    // First: for a moment without any call the app lock would close, and who waits would ring.
    if (moved) onMoved(moved)
    store.setState({ call: null, localStream: null, remoteStream: null })
    ringer.stop()
  }
  function end(reason: string) {
    release(reason)
    raise("vm:call-ended")
    onFree()
  }
  function reject() {
    refuse()
    end("rejected")
  }
  function hangup() {
    // Not answered yet, it is a refusal.
    if (talk && !talk.isCaller && !talk.answered) refuse()
    else sendEnd("call:hangup", {})
    end("hangup")
  }

  return {
    store,
    view,
    update,
    timers,
    audio,
    ringer,
    talk: () => talk,
    isOn,
    send,
    refuse,
    /** Over already: its text stands for a moment, whatever the other side says to that. */
    hasFailed: () => view().call?.status === "failed",
    /** Whether an event from this person is about the call. It counts as well when it names nobody, or no call is there. */
    isWith: (id: number | undefined) => !id || !talk || talk.peer.id === id,
    /** Whoever still talks to a call that has ended here hears of it again: the end was lost on its way. */
    isOver(id: number | undefined) {
      if (!id || talk?.peer.id === id) return false
      if (last.peer === id && Date.now() - last.at < ENDED_MS) emit("call:hangup", { to_user_id: id })
      return true
    },

    begin,
    showFailure,
    release,
    end,
    reject,
    hangup,
    deny(refusal: CallRefusal) {
      const { peer, chat_id, call_type } = view().call!
      talk?.diag.log(`denied:${refusal.code}`)
      end("denied")
      store.setState({ denied: { ...refusal, peer, chat_id, call_type } })
    },
    /** The call goes on as a group call, with what was switched on and off. */
    moveTo(to: { chat_id: number; call_type: CallKind }) {
      const { muted = false, camOff = false, speaker, voiceMask, chat_id, call_id } = view().call ?? {}
      const { capture } = talk ?? {}
      const media = { blurred: capture?.isBlurred(), camera: capture?.camera()?.getSettings().deviceId }
      release("moved", { ...to, ...media, muted, camOff, speaker, voiceMask, moved: { chat_id, call_id } })
    },
  }
}

export type CurrentCall = ReturnType<typeof createCurrentCall>
