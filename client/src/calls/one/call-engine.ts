import type { CallEvents, CallInvite, CallKind } from "@contract/calls.ts"
import type { Chat } from "@contract/chat.ts"
import type { ClientEvents } from "@contract/events.ts"
import type { RoomAnswer } from "@contract/group-calls.ts"
import type { User } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { sleep } from "@/core/base/async.ts"
import { isAndroidNative } from "@/core/base/platform.ts"
import { listen, raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { checkPendingRing, enterCallPip, hasCallSession, hasIosCallAudio, stopRing } from "@/core/native/native.ts"
import { isIceServerList, writeIceCache } from "@/core/net/ice-cache.ts"
import { endCallKit } from "@/core/notifications/callkit.ts"
import { shownName } from "@/core/ui/person.ts"
import { isBlurred } from "../media/blur.ts"
import { type CallDiag, createCallDiag } from "../media/call-diag.ts"
import { hearCalls } from "../media/call-events.ts"
import {
  createTimers,
  fetchIceServers,
  getCallMedia,
  hasSendrecvVideo,
  isSeen,
  mediaErrorText,
  preferVp8,
  videoTransceiver,
  waitIceGathering,
} from "../media/call-media.ts"
import { type Capture, chooseVoiceMask, createCapture } from "../media/capture.ts"
import { prepareIosCallAudio } from "../media/ios-route.ts"
import { createNativeActions } from "../media/native-actions.ts"
import { createNativeAudio, hasNativeRoute } from "../media/native-audio.ts"
import { isSameCall, ring } from "../media/ringing.ts"
import { playBusyTone, startRingback } from "../media/tones.ts"
import type { MaskKind } from "../shared/voice-mask.ts"
import type { CallMoved, CallState, CallView } from "./call-state.ts"
import { createPeerLink, type PeerLink, prewarmPeer, type TellPeer } from "./peer-link.ts"
import { createWaitingCall } from "./waiting-call.ts"

const RING_MS = 45_000
const REINVITE_MS = 6000
const ENDED_MS = 60_000
const WARM_MS = 20 * 60_000

/** One call, from its first press or ring to its end. After every await: is it still the one? */
interface Talk {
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

export type CallEngine = ReturnType<typeof createCallEngine>

const isRinging = (call: CallState | null) => call?.status === "ringing-in" || call?.status === "ringing-out"

/** Calls between two people. Lives as long as the session, whatever happens to the screens. */
export function createCallEngine(app: AppStore) {
  const { emit, request, on } = app.getState()
  const store = createStore<CallView>(() => ({
    call: null,
    localStream: null,
    remoteStream: null,
    denied: null,
    waiting: null,
    moved: null,
  }))
  const timers = createTimers()
  const second = createWaitingCall(store)
  let talk: Talk | null = null
  let busyElsewhere = false
  let stopTone = () => {}

  const view = store.getState
  const update = (patch: Partial<CallState>) =>
    store.setState(({ call }) => (call ? { call: { ...call, ...patch } } : {}))
  const isOn = (mine: Talk) => talk === mine
  /** Over already: its text stands for a moment, whatever the other side says to that. */
  const hasFailed = () => view().call?.status === "failed"
  /** Without a name, or without a call, an event counts. */
  const isCurrentPeer = (id: number | undefined) => !id || !talk || talk.peer.id === id
  /** With whom this page has just talked. */
  let last = { peer: 0, at: 0 }
  /** Whoever still talks to a call that has ended here hears of it again: the end was lost on its way. */
  const isOver = (id: number | undefined) => {
    if (!id || talk?.peer.id === id) return false
    if (last.peer === id && Date.now() - last.at < ENDED_MS) emit("call:hangup", { to_user_id: id })
    return true
  }
  const send: TellPeer = (event, data) => {
    if (talk) emit(event, { to_user_id: talk.peer.id, ...data } as ClientEvents[typeof event])
  }

  /** Names the call: sent late, over a new connection, it must not refuse the next one. */
  const sendRefusal = () => send("call:reject", { call_id: view().call?.call_id })

  const audio = createNativeAudio({
    show: update,
    hangup: () => hangup(),
    log: (step) => talk?.diag.log(step),
  })
  const actions = createNativeActions(
    (chatId) => chatId >= 0,
    (chatId) => {
      const { waiting, call } = view()
      if (waiting?.chat_id === chatId) return actions.holds(chatId) === "accept" ? answerWaiting() : declineWaiting()
      if (call?.status === "ringing-in" && call.chat_id === chatId) runNativeAction(chatId)
    },
  )
  function runNativeAction(chatId: number): boolean {
    const action = actions.holds(chatId)
    if (!action) return false
    actions.forget(chatId)
    if (action === "accept") void acceptCall().catch(() => {})
    else rejectCall()
    return true
  }

  // What rings does so for a while, and sounds like it.
  let soundsLike: string | undefined
  store.subscribe(({ call }, old) => {
    if (call === old.call) return
    if (isRinging(call)) {
      timers.set("ring", RING_MS, () => (view().call?.status === "ringing-out" ? hangup() : rejectCall()))
    } else timers.clear("ring")
    const status = call?.status
    if (status === soundsLike) return
    soundsLike = status
    if (status === "ringing-out") stopTone = startRingback()
    else if (status !== "ringing-in") stopRinging()
    if (status === "active") audio.settle()
    else audio.stopSettling()
  })

  function startRinging(invite: CallInvite) {
    stopRinging()
    const { from_user: peer, call_type: callType, chat_id: chatId, call_id: callId } = invite
    const body = callType === "video" ? "Видеозвонок" : "Звонит…"
    stopTone = ring({ title: shownName(peer), body, chatId, callType, callId })
  }
  function stopRinging() {
    stopTone()
    stopTone = () => {}
    void stopRing()
  }

  function begin(peer: User, isCaller: boolean, record: Omit<CallState, "peer" | "muted" | "camOff">): Talk {
    const diag = createCallDiag(isCaller ? "caller" : "callee", peer.id)
    const link = createPeerLink({
      isCaller,
      diag,
      emit: (event, data) => isOn(mine) && send(event, data),
      fetchServers: () => fetchIceServers(undefined, request),
      onStream: (remoteStream) => isOn(mine) && store.setState({ remoteStream }),
      onConnected(emoji) {
        if (!isOn(mine)) return
        const { since = Date.now(), emoji: before } = view().call ?? {}
        update({ status: "active", since, reconnecting: false, emoji: emoji ?? before })
      },
      onRoute: (route) => isOn(mine) && update({ route }),
      onLost: () => isOn(mine) && update({ reconnecting: view().call?.status === "active" }),
      onQuality(weak, weakLong) {
        const { call } = view()
        if (!isOn(mine) || call?.status !== "active") return
        if (Boolean(call.weak) !== weak || Boolean(call.weakLong) !== weakLong) update({ weak, weakLong })
      },
      onFailed: () => isOn(mine) && failCall(),
    })
    const mine: Talk = { peer, isCaller, answered: false, diag, link, capture: null, warm: null }
    talk = mine
    store.setState({ call: { ...record, peer, muted: false, camOff: false }, denied: null })
    return mine
  }

  function openCapture(mine: Talk, stream: MediaStream): Capture {
    mine.capture = createCapture(stream, {
      async send(kind, track) {
        const { call } = view()
        // In a voice call "call:video" tells of the picture's end; a camera that rests for a while needs an offer.
        const told = call?.call_type === "audio" && !call.myVideo
        await mine.link.send(kind, track && isSeen(track) ? track : null, stream, told)
      },
      show: (patch) => isOn(mine) && update(patch),
      publish: (localStream) => isOn(mine) && store.setState({ localStream }),
      log: mine.diag.log,
    })
    return mine.capture
  }

  /** The microphone, and the camera of a video call; null when the call ended meanwhile. */
  async function takeMedia(mine: Talk, opening: Promise<MediaStream>): Promise<Capture | null> {
    const stream = await opening
    if (!isOn(mine)) {
      for (const track of stream.getTracks()) track.stop()
      return null
    }
    // The look at oneself may have opened meanwhile.
    if (mine.capture && mine.capture.stream !== stream) for (const track of stream.getTracks()) track.stop()
    const capture = mine.capture ?? openCapture(mine, stream)
    window.__vmCallBypass = true
    const { call } = view()
    void audio.begin({ video: call?.call_type === "video", title: shownName(mine.peer) })
    await capture.applySavedVoiceMask(mine.mask)
    return isOn(mine) ? capture : null
  }

  const checkCallAllowed = (peer: User, kind: CallKind) =>
    request("call:check", { to_user_id: peer.id, call_type: kind }, 2500).catch(() => null)

  /** True: the socket answers. "back": it does again. */
  async function probeSignalling(mine: Talk): Promise<boolean | "back"> {
    const answers = await request("ice:get", null, 2500).then(
      () => true,
      () => false,
    )
    if (answers) return true
    mine.diag.log("signalling-dead")
    const stop = new AbortController()
    const back = new Promise<"back">((resolve) => {
      const off = listen("vm:socket-connect", () => resolve("back"))
      stop.signal.addEventListener("abort", off)
    })
    raise("vm:net-kick", { dead: true })
    const result = await Promise.race([back, sleep(7000).then(() => false as const)])
    stop.abort()
    mine.diag.log(result ? "signalling-back" : "signalling-lost")
    return result
  }

  async function startCall({ id: chat_id, peer }: Pick<Chat, "id" | "peer">, call_type: CallKind): Promise<void> {
    if (!peer) return
    if (talk) throw new Error("Звонок уже идёт")
    const speaker = hasNativeRoute() ? call_type === "video" : undefined
    const mine = begin(peer, true, { status: "connecting", call_type, chat_id, speaker })
    const offline = new Error("Нет соединения с сервером — проверьте сеть и попробуйте ещё раз")
    prepareIosCallAudio()
    try {
      let check = await checkCallAllowed(peer, call_type)
      if (!isOn(mine)) return
      if (!check) {
        const alive = await probeSignalling(mine)
        if (!isOn(mine)) return
        if (!alive) throw offline
        if (alive === "back") check = await checkCallAllowed(peer, call_type)
        if (!isOn(mine)) return
      }
      if (check?.ok === false) {
        mine.diag.log(`denied:${check.code}`)
        teardown("denied")
        store.setState({ denied: { ...check, peer, chat_id, call_type } })
        return
      }
      const relay = check?.relay === true
      const capture = await takeMedia(mine, getCallMedia(call_type === "video"))
      if (!capture) return
      if (relay) update({ relay })
      const servers = await fetchIceServers(app.getState().iceServers, request)
      if (!isOn(mine)) return
      const { link } = mine
      const pc = link.open(servers, relay)
      await link.addTracks(capture.tracks(), capture.stream)
      if (call_type === "audio") {
        try {
          pc.addTransceiver("video", { direction: "sendrecv", streams: [capture.stream] })
        } catch (error) {
          if (!hasIosCallAudio()) throw error
        }
      }
      preferVp8(pc)
      await pc.setLocalDescription(await pc.createOffer())
      if (!isOn(mine)) return
      update({ status: "ringing-out" })
      await waitIceGathering(pc)
      if (!isOn(mine)) return
      // Sent again, it is the same to the letter: by that the others know it is no new call.
      const { type, sdp } = pc.localDescription!
      const invite = () => send("call:invite", { chat_id, call_type, offer: { type, sdp } })
      invite()
      timers.set("reinvite", REINVITE_MS, async () => {
        if (!isOn(mine) || mine.answered || mine.diag.has("peer-online", "peer-offline")) return
        mine.diag.log("reinvite")
        await probeSignalling(mine)
        if (isOn(mine) && !mine.answered) invite()
      })
    } catch (error) {
      if (!isOn(mine)) return
      teardown(error === offline ? "offline" : "media")
      if (error === offline) throw offline
      throw new Error(mediaErrorText(error, "Не удалось позвонить — попробуйте ещё раз"))
    }
  }

  function onIncomingCall(invite: CallInvite) {
    const { from_user: peer, chat_id, call_type, offer, ice = [], ice_servers: servers } = invite
    const record = { status: "ringing-in", call_type, chat_id, offer, relay: invite.relay === true } as const
    const mine = begin(peer, false, { ...record, call_id: invite.call_id ?? null })
    mine.diag.log("incoming")
    mine.diag.countSdp("remote", offer.sdp)
    for (const candidate of ice) void mine.link.addCandidate(candidate)
    if (isIceServerList(servers)) mine.warm = { servers, at: Date.now(), pc: prewarmPeer(servers) }
    raise("vm:incoming-call", chat_id)
    if (runNativeAction(chat_id)) return
    startRinging(invite)
    if (call_type !== "video") return
    // A look at oneself before the answer.
    getCallMedia(true).then(
      (stream) => {
        if (isOn(mine) && !mine.capture) openCapture(mine, stream)
        else for (const track of stream.getTracks()) track.stop()
      },
      () => {},
    )
  }

  async function acceptCall(): Promise<void> {
    const { call } = view()
    const mine = talk
    if (!mine || call?.status !== "ringing-in" || !call.offer) return
    // Pressed once more, it would answer twice, and never connect.
    update({ status: "connecting" })
    stopRinging()
    prepareIosCallAudio()
    try {
      const opening = mine.capture ? Promise.resolve(mine.capture.stream) : getCallMedia(call.call_type === "video")
      // A dead socket comes back first: without it the answer would wait.
      const probe = probeSignalling(mine)
      const capture = await takeMedia(mine, opening)
      await probe
      if (!capture || !isOn(mine)) return
      const { link, warm } = mine
      const isWarm = warm !== null && Date.now() - warm.at < WARM_MS
      const servers = isWarm ? warm.servers : await fetchIceServers(app.getState().iceServers, request)
      if (!isOn(mine)) return
      if (!isWarm) warm?.pc?.close()
      mine.warm = null
      const pc = link.open(servers, call.relay === true, isWarm ? warm.pc : null)
      await link.addTracks(capture.tracks(), capture.stream)
      await link.applyOffer(pc, view().call?.offer ?? call.offer)
      let canVideo = false
      const transceiver = call.call_type === "audio" ? videoTransceiver(pc) : null
      if (transceiver) {
        transceiver.direction = "sendrecv"
        transceiver.sender.setStreams?.(capture.stream)
        canVideo = true
      }
      preferVp8(pc)
      await pc.setLocalDescription(await pc.createAnswer())
      if (!isOn(mine)) return
      update({ canVideo })
      await waitIceGathering(pc, 1500, 150)
      if (!isOn(mine)) return
      mine.answered = true
      send("call:accept", { answer: pc.localDescription! })
      link.armWatchdog()
    } catch (error) {
      if (!isOn(mine)) return
      sendRefusal()
      // In the call screen: over the app lock nothing else is seen.
      showFailure(mine, "remote", mediaErrorText(error, "Не удалось принять звонок — попробуйте ещё раз"))
    }
  }

  function rejectCall() {
    sendRefusal()
    teardown("rejected")
  }

  function hangup() {
    // Not answered yet, it is a refusal.
    const isOpen = talk && !talk.isCaller && !talk.answered
    if (isOpen) sendRefusal()
    else send("call:hangup")
    teardown("hangup")
  }

  /** The text stands for a moment, then the call goes. */
  function showFailure(mine: Talk, reason: string, failReason: string, ms = 3500) {
    mine.link.close()
    mine.capture?.close()
    update({ status: "failed", failReason })
    timers.set("failed", ms, () => isOn(mine) && teardown(reason))
  }

  function failCall() {
    const mine = talk
    if (!mine) return
    send("call:hangup")
    const text = mine.diag.failureText()
    mine.diag.send("failed", text, mine.link.restarts())
    showFailure(mine, "failed", text)
  }

  function release(reason: string, handOver: boolean) {
    const over = talk
    talk = null
    if (over && !handOver && (over.isCaller || over.answered)) last = { peer: over.peer.id, at: Date.now() }
    over?.diag.send("ended", reason, over.link.restarts())
    const { call } = view()
    if (call) actions.forget(call.chat_id)
    if (call && !handOver) void endCallKit(call.chat_id, call.call_id)
    for (const name of ["reinvite", "failed"]) timers.clear(name)
    audio.end({ handOver })
    over?.warm?.pc?.close()
    over?.link.close()
    over?.capture?.close()
    store.setState({ call: null, localStream: null, remoteStream: null })
    stopRinging()
  }

  function teardown(reason: string) {
    release(reason, false)
    raise("vm:call-ended")
    promote()
  }

  /** The call goes on as a group call, with what was switched on and off. */
  function releaseForMove(to: { chat_id: number; call_type: CallKind }): CallMoved {
    const { muted = false, camOff = false, speaker, voiceMask, chat_id, call_id } = view().call ?? {}
    const blurred = isBlurred(talk?.capture?.camera())
    release("moved", true)
    return { ...to, muted, camOff, speaker, voiceMask, blurred, moved: { chat_id, call_id } }
  }

  // A second call.
  function promote() {
    const waiting = talk || busyElsewhere ? null : second.end()
    if (waiting) onIncomingCall(waiting)
  }
  function declineWaiting() {
    const waiting = second.end()
    if (!waiting) return
    emit("call:busy", { to_user_id: waiting.from_user.id, call_id: waiting.call_id })
    actions.forget(waiting.chat_id)
  }
  function answerWaiting() {
    const waiting = second.end()
    if (!waiting) return
    if (talk) {
      if (talk.isCaller || talk.answered) send("call:hangup")
      else sendRefusal()
      teardown("switch")
    }
    actions.hold("accept", waiting.chat_id)
    onIncomingCall(waiting)
  }

  /** An invitation of the person with whom a call exists. False: it begins a new one. */
  function joinRunning(mine: Talk, invite: CallInvite): boolean {
    const { call } = view()
    const { offer, ice = [] } = invite
    if (mine.isCaller && !mine.answered && call?.status !== "failed") {
      // Both call at once: the smaller id keeps its call.
      if (app.getState().user.id < mine.peer.id) return true
      const sameKind = call?.call_type === invite.call_type
      release("replaced", false)
      if (sameKind) actions.hold("accept", invite.chat_id)
      return false
    }
    const same = !offer.sdp || !call?.offer?.sdp || call.offer.sdp === offer.sdp
    if (!mine.isCaller && (call?.status === "ringing-in" || same)) {
      if (call?.status === "ringing-in") update({ offer, call_id: invite.call_id ?? call.call_id })
      if (!mine.link.pc()) for (const candidate of ice) void mine.link.addCandidate(candidate)
      return true
    }
    release("replaced", false)
    return false
  }

  const events = hearCalls<CallEvents>(on, {
    "call:incoming"(invite) {
      writeIceCache(invite.ice_servers)
      const { waiting, call } = view()
      const from = invite.from_user.id
      if (second.from(from)) return second.begin(invite)
      if (talk?.peer.id === from) {
        if (joinRunning(talk, invite)) return
      } else if (talk || busyElsewhere) {
        if (waiting || (!busyElsewhere && call?.status === "ringing-in"))
          return emit("call:busy", { to_user_id: from, call_id: invite.call_id })
        talk?.diag.log("waiting")
        return second.begin(invite)
      }
      onIncomingCall(invite)
    },
    async "call:accepted"({ from_user, answer }) {
      const mine = talk
      if (isOver(from_user?.id) || !mine?.isCaller || !answer) return
      try {
        mine.answered = true
        if (!(await mine.link.applyAnswer(answer)) || !isOn(mine)) return
        mine.diag.log("answered")
        const isActive = view().call?.status === "active"
        update({ canVideo: hasSendrecvVideo(answer.sdp), ...(!isActive && { status: "connecting" }) })
        mine.link.armWatchdog()
      } catch (error) {
        console.warn("[call] answer", error)
        mine.link.armWatchdog()
      }
    },
    "call:sdp"({ description, restart, tracks, from_user_id }) {
      if (isOver(from_user_id) || !talk) return
      if (restart) {
        if (talk.isCaller) talk.link.onAsked(tracks === true)
      } else if (description) {
        talk.link.applyDescription(description).catch((error) => console.warn("[call] sdp", error))
      }
    },
    "call:ringing"({ online, to_user_id }) {
      if (!talk?.isCaller || !isCurrentPeer(to_user_id)) return
      talk.diag.log(online ? "peer-online" : "peer-offline")
      if (view().call?.status === "ringing-out") update({ peerOnline: online })
    },
    "call:video"({ on, from_user_id }) {
      if (!talk?.link.pc() || !isCurrentPeer(from_user_id)) return
      talk.diag.log(`peer-video:${on ? "on" : "off"}`)
      update({ peerVideo: on })
      if (!on && !view().call?.myVideo) void audio.setVideo(false)
    },
    "call:rejected"({ from_user }) {
      // One that comes late, from another of their tabs, must not end the running call.
      if (!talk?.isCaller || talk.answered || !isCurrentPeer(from_user?.id)) return
      playBusyTone()
      teardown("peer-rejected")
    },
    "call:busy"({ from_user }) {
      const mine = talk
      if (!mine?.isCaller || mine.answered || !isCurrentPeer(from_user?.id)) return
      mine.diag.log("peer-busy")
      playBusyTone()
      showFailure(mine, "peer-busy", "Абонент разговаривает — позвоните позже", 2800)
    },
    "call:denied"({ to_user_id, ...refusal }) {
      const { call } = view()
      if (!talk || !call || talk.peer.id !== to_user_id) return
      const { peer, chat_id, call_type } = call
      talk.diag.log(`denied:${refusal.code}`)
      teardown("denied")
      store.setState({ denied: { ...refusal, peer, chat_id, call_type } })
    },
    "call:hangup"({ from_user }) {
      const waiting = second.from(from_user?.id)
      if (waiting) {
        actions.forget(waiting.chat_id)
        return void second.end()
      }
      if (!isCurrentPeer(from_user?.id) || hasFailed()) return
      // Also without a call: the phone may ring for one that the page never heard of, and have been answered.
      if (!talk) actions.forget()
      teardown("peer-hangup")
    },
    "call:taken"({ from_user_id }) {
      if (!from_user_id) return
      if (second.from(from_user_id)) return void second.end()
      if (!talk || talk.peer.id !== from_user_id || talk.isCaller || talk.link.isConnected()) return
      if (hasFailed()) return
      talk.diag.log("taken-elsewhere")
      teardown("taken")
    },
    "call:moved"({ from_user, chat_id, call_type }) {
      if (!talk || talk.peer.id !== from_user?.id || view().call?.status !== "active" || !(chat_id < 0)) return
      store.setState({ moved: releaseForMove({ chat_id, call_type }) })
    },
    "call:ice"({ candidate, from_user_id }) {
      if (!candidate) return
      const waiting = second.from(from_user_id)
      if (waiting) second.addCandidate(waiting, candidate)
      else if (talk && isCurrentPeer(from_user_id)) void talk.link.addCandidate(candidate)
    },
  })

  async function setCallVideo(on: boolean): Promise<void> {
    const { call } = view()
    const mine = talk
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
  }

  async function shareScreen(on: boolean): Promise<void> {
    const { call } = view()
    const mine = talk
    if (!mine?.capture || call?.status !== "active") return
    if (on && call.call_type === "audio" && !call.canVideo) {
      throw new Error("Показ экрана включится, когда собеседник обновит приложение")
    }
    await mine.capture.shareScreen(on)
  }
  // The system can end it as well.
  store.subscribe(({ call }, { call: old }) => {
    if (!call || !old || Boolean(call.screen) === Boolean(old.screen)) return
    if (call.call_type === "audio" && !call.myVideo) send("call:video", { on: call.screen === true })
  })

  async function addPerson({ id: user_id }: User): Promise<void> {
    const mine = talk
    if (!mine || view().call?.status !== "active") throw new Error("Звонок уже завершён")
    const answer = await request("call:add", { peer_id: mine.peer.id, user_id }, 10_000).catch(
      (): RoomAnswer => ({ error: "Нет связи с сервером — попробуйте ещё раз" }),
    )
    if (!answer.ok) throw new Error(answer.error || "Не удалось добавить")
    store.setState({ moved: releaseForMove({ chat_id: answer.chat_id!, call_type: answer.call_type! }) })
  }

  /** The network is another one: the old ways are dead, though nobody has noticed yet. */
  const network = (navigator as { connection?: EventTarget & { type?: string } }).connection
  let seenType = network?.type
  const onNetwork = () =>
    timers.set("network", 800, () => {
      const isOther = network?.type !== seenType
      seenType = network?.type
      if (talk && (isOther || !talk.link.isConnected())) talk.link.onNetwork()
    })
  const onPageHide = ({ persisted }: PageTransitionEvent) => {
    if (persisted || !talk) return
    // Other tabs and devices ring on.
    if (view().call?.status !== "ringing-in") hangup()
  }
  const checkRing = async () => {
    if (!talk && !view().waiting && !busyElsewhere && (await checkPendingRing()) === "pending") {
      timers.set("pending", 10_000, checkRing)
    }
  }
  window.addEventListener("online", onNetwork)
  network?.addEventListener("change", onNetwork)
  window.addEventListener("pagehide", onPageHide)
  const stops = [
    ...events.stops,
    listen("vm:socket-connect", () => {
      if (!talk?.link.isConnected()) return talk?.link.onNetwork()
      // The talk went on, but what was said about it meanwhile may be lost.
      talk.link.renegotiate()
      const { call_type, myVideo, screen } = view().call ?? {}
      const wasTold = myVideo !== undefined || screen !== undefined
      if (call_type === "audio" && wasTold) send("call:video", { on: Boolean(myVideo || screen) })
    }),
    listen("vm:net-changed", ({ type }) => {
      if (type !== "none") timers.set("changed", 600, () => talk?.link.onNetwork(true))
    }),
    listen("vm:callkit-hangup", (chatId) => String(view().call?.chat_id) === String(chatId) && hangup()),
    listen("vm:call-end-push", (ended, event) => {
      const { waiting, call } = view()
      actions.forget(Number(ended.chat_id))
      if (waiting && isSameCall(waiting, ended)) return void second.end()
      if (call?.status !== "ringing-in") return
      if (isSameCall(call, ended)) teardown("ring-ended")
      // The phone goes on ringing: it does so for this one.
      else event.preventDefault()
    }),
    listen("vm:session-over", () => stop()),
    audio.stop,
    actions.stop,
  ]
  if (isAndroidNative) {
    timers.set("pending", 3000, checkRing)
    stops.push(listen("app:state", ({ isActive }) => isActive && timers.set("pending", 2000, checkRing)))
  }
  actions.readStored()

  function stop() {
    second.end()
    // Other devices ring on.
    if (view().call?.status === "ringing-in") teardown("hangup")
    else if (talk) hangup()
    for (const end of stops.splice(0)) end()
    window.removeEventListener("online", onNetwork)
    network?.removeEventListener("change", onNetwork)
    window.removeEventListener("pagehide", onPageHide)
    timers.clearAll()
  }

  return Object.assign(store, {
    startCall,
    acceptCall,
    rejectCall,
    hangup,
    addPerson,
    declineWaiting,
    answerWaiting,
    clearDenied: () => store.setState({ denied: null }),
    clearMoved: () => store.setState({ moved: null }),
    setBusyElsewhere(busy: boolean) {
      busyElsewhere = busy
      if (!busy) promote()
    },
    toggleMute: () => talk?.capture?.toggleMute(),
    toggleCam() {
      const { call } = view()
      if (call?.call_type === "audio") return setCallVideo(!call.myVideo)
      talk?.capture?.toggleCam()
    },
    switchCamera: async () => talk?.capture?.switchCamera(),
    shareScreen,
    setBlur: async (on: boolean) => talk?.capture?.setBlur(on),
    toggleSpeaker: audio.toggleSpeaker,
    setVoiceMask: (kind: MaskKind | null) => chooseVoiceMask(talk, kind, update),
    async enterPip(): Promise<boolean> {
      if (hasCallSession()) return enterCallPip()
      const video = document.querySelector<HTMLVideoElement>(":is(.call-overlay, .call-mini) video.remote")
      if (!video || !document.pictureInPictureEnabled || video.disablePictureInPicture) return false
      return video.requestPictureInPicture().then(
        () => true,
        () => false,
      )
    },
    take: events.take,
    stop,
  })
}
