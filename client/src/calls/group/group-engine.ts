import type { IceServer } from "@contract/auth.ts"
import type { CallKind } from "@contract/calls.ts"
import type { ClientEvents } from "@contract/events.ts"
import type { GroupCallEvents, GroupRoom, RoomAnswer } from "@contract/group-calls.ts"
import type { User } from "@contract/user.ts"
import { createStore } from "zustand/vanilla"
import { withTimeout } from "@/core/base/async.ts"
import { raise } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { stopRing } from "@/core/native/native.ts"
import { endCallKit } from "@/core/notifications/callkit.ts"
import { fetchChatKey } from "@/core/vault/chat-keys.ts"
import { hearCalls } from "../media/call-events.ts"
import { createTimers, fetchIceServers, getCallMedia, isSeen, mediaErrorText } from "../media/call-media.ts"
import { type Capture, type CaptureHost, chooseVoiceMask, createCapture } from "../media/capture.ts"
import { prepareIosCallAudio } from "../media/ios-route.ts"
import { createNativeActions } from "../media/native-actions.ts"
import { createNativeAudio, hasNativeRoute } from "../media/native-audio.ts"
import { isSameCall, ring } from "../media/ringing.ts"
import { watchSurroundings } from "../media/surroundings.ts"
import type { SystemCall } from "../one/call-state.ts"
import type { MaskKind } from "../shared/voice-mask.ts"
import { type GroupCallEngineView, type GroupCallState, type GroupPeer, nameOf } from "./group-state.ts"
import { createMesh, type Mesh } from "./mesh.ts"
import { joinSfu, type SfuSession } from "./sfu.ts"

const RING_MS = 45_000
const REQUEST_MS = 8000
const NO_ANSWER = "Нет связи с сервером — попробуйте ещё раз"

export interface StartOptions {
  voice?: boolean
  muted?: boolean
  camOff?: boolean
  speaker?: boolean
  voiceMask?: MaskKind | null
  blurred?: boolean
  /** A call between two that goes on here. The phone knows it by this name, and the app lock waits for its end. */
  moved?: SystemCall
}

/** One call, from its first press to its end. After every await: is it still the one? */
interface Talk {
  chatId: number
  /** The request to enter, to be sent again in full. */
  request?: ClientEvents["gcall:start"]
  capture: Capture | null
  /** Chosen before there was a microphone. */
  mask?: MaskKind | null
  servers?: IceServer[]
  mesh: Mesh | null
  sfu: SfuSession | null
  /** The version of the group's key that the frames are sealed with. */
  keyVersion?: number
  /** The seat was lost during the call, and is asked for again. */
  isReturning?: boolean
  /** Ends the connection to the server of large calls. */
  sfuEnd?: AbortController
  /** One's own screen, which goes there beside the camera. */
  screen?: MediaStreamTrack
}

export type GroupCallEngine = ReturnType<typeof createGroupEngine>

/** Calls of groups, voice rooms, and calls of several people without a group. Lives as long as the session. */
export function createGroupEngine(app: AppStore, notify: (text: string, kind?: "error") => void) {
  const { emit, request, on } = app.getState()
  const store = createStore<GroupCallEngineView>(() => ({ call: null, peers: {}, rooms: {}, localStream: null }))
  const timers = createTimers()
  let talk: Talk | null = null
  let busyElsewhere = false
  /** The app lock was opened, or stays away, for this call. */
  let endOwed = false
  let systemCall: SystemCall | undefined
  let stopTone = () => {}

  const view = store.getState
  const myId = () => app.getState().user.id
  const update = (patch: Partial<GroupCallState>) =>
    store.setState(({ call }) => (call ? { call: { ...call, ...patch } } : {}))
  const isOn = (mine: Talk) => talk === mine
  const setRoom = (room: GroupRoom) => store.setState(({ rooms }) => ({ rooms: { ...rooms, [room.chat_id]: room } }))
  const chatOf = (id: number) => app.getState().chats.find((chat) => chat.id === id)

  const memberOf = (chatId: number, id: number): User =>
    view().rooms[chatId]?.participants.find((user) => user.id === id) ??
    chatOf(chatId)?.members?.find((user) => user.id === id) ?? { id, username: "", display_name: `Участник ${id}` }

  const showPeer = (chatId: number) => (id: number, patch: Partial<GroupPeer> | null) =>
    store.setState(({ peers }) => {
      const { [id]: known, ...others } = peers
      if (!patch) return { peers: others }
      const blank = { user: memberOf(chatId, id), stream: null, screen: false, reconnecting: false }
      return { peers: { ...peers, [id]: { ...blank, ...known, ...patch } } }
    })

  const audio = createNativeAudio({ show: update, hangup: () => leave() })
  const actions = createNativeActions(
    (chatId) => chatId < 0,
    () => runNativeAction(),
  )
  function runNativeAction() {
    const { call } = view()
    const action = call?.status === "ringing-in" && actions.holds(call.chat_id)
    if (!call || !action) return
    actions.forget(call.chat_id)
    if (action === "decline") return decline()
    start({ id: call.chat_id, name: null }, call.call_type).catch(({ message }) => notify(message, "error"))
  }

  // Only somebody who is meant hears a ring: a group's call shows without a sound.
  let ringsFor: number | null = null
  store.subscribe(({ call }, { call: old }) => {
    if (call === old) return
    const rings = call?.status === "ringing-in"
    if (rings && old?.status !== "ringing-in") timers.set("ring", RING_MS, dropRing)
    else if (!rings) timers.clear("ring")
    const next = rings && call.adhoc ? call.chat_id : null
    if (next !== ringsFor) {
      ringsFor = next
      stopTone()
      stopTone = () => {}
      if (next !== null && call) startRinging(call)
    }
    if (call?.status === "active" && old?.status !== "active") audio.settle()
    if (call || !old || !endOwed) return
    endOwed = false
    const { chat_id, call_id } = systemCall ?? old
    systemCall = undefined
    if (old.adhoc) void endCallKit(chat_id, call_id)
    raise("vm:call-ended")
  })
  function startRinging({ chat_id: chatId, call_type: callType, call_id: callId, from_user }: GroupCallState) {
    endOwed = true
    raise("vm:incoming-call", chatId)
    const body = callType === "video" ? "Приглашает в видеозвонок" : "Приглашает в звонок"
    const silence = ring({ title: nameOf(from_user, "Звонок"), body, chatId, callType, callId })
    stopTone = () => {
      silence()
      void stopRing()
    }
    // After the record is there for everybody who hears of it.
    queueMicrotask(runNativeAction)
  }
  function dropRing() {
    if (view().call?.status === "ringing-in") store.setState({ call: null })
  }

  /** The host of one's own media: to the server of a large call, or to everybody. */
  const captureHost = (mine: Talk): CaptureHost => ({
    async send(kind, track) {
      if (mine.sfu) await mine.sfu.send(kind, track)
      else await mine.mesh?.send(kind, track && isSeen(track) ? track : null)
    },
    get sendScreen() {
      if (!mine.sfuEnd) return undefined
      return async (track: MediaStreamTrack | null) => {
        const { screen, sfu } = mine
        mine.screen = track ?? undefined
        if (track) await sfu?.publishScreen(track)
        else if (screen) await sfu?.unpublishScreen(screen)
      }
    },
    show(patch) {
      if (!isOn(mine)) return
      update(patch)
      if (patch.screen !== undefined && !mine.sfu) mine.mesh?.tellAll({ media: { screen: patch.screen } })
      if (patch.muted !== undefined) void mine.sfu?.settle("audio").catch(() => {})
      if (patch.camOff !== undefined) void mine.sfu?.settle("video").catch(() => {})
    },
    publish: (localStream) => isOn(mine) && store.setState({ localStream }),
  })

  async function start(
    chat: { id: number; name?: string | null },
    wish: CallKind,
    options: StartOptions = {},
  ): Promise<void> {
    const { call: before, rooms } = view()
    if (before && before.status !== "ringing-in") throw new Error("Вы уже в звонке")
    const room = rooms[chat.id]
    const adhoc = chat.id < 0
    const voice = !adhoc && Boolean(options.voice || room?.voice)
    const call_type = voice ? "audio" : (room?.call_type ?? wish)
    const muted = options.muted ?? voice
    const speaker = hasNativeRoute() ? (options.speaker ?? (call_type === "video" || voice)) : undefined
    prepareIosCallAudio()
    const mine: Talk = { chatId: chat.id, capture: null, mask: options.voiceMask, mesh: null, sfu: null }
    talk = mine
    systemCall = options.moved
    if (options.moved) {
      endOwed = true
      audio.takeOver()
    }
    const camOff = options.camOff === true
    const record = { chat_id: chat.id, chat_name: chat.name ?? null, adhoc, voice, call_type, muted, camOff, speaker }
    store.setState({ call: { ...record, status: "connecting", since: Date.now() }, peers: {} })

    let stream: MediaStream
    try {
      stream = await getCallMedia(call_type === "video")
    } catch (error) {
      if (!isOn(mine)) return
      leave()
      throw new Error(mediaErrorText(error, "Не удалось включить микрофон или камеру"))
    }
    if (!isOn(mine)) {
      for (const track of stream.getTracks()) track.stop()
      return
    }
    const capture = createCapture(stream, captureHost(mine), { muted, camOff })
    mine.capture = capture
    if (call_type === "video" && !capture.camera()) update({ camOff: true })
    if (hasNativeRoute()) {
      window.__vmCallBypass = true
      endOwed = true
      const title = chat.name || (adhoc ? "Звонок" : "Групповой звонок")
      void audio.begin({ video: call_type === "video", title, speaker: options.speaker })
    }
    await Promise.all([capture.applySavedVoiceMask(mine.mask), options.blurred && capture.keepBlur()])
    const servers = await fetchIceServers(app.getState().iceServers, request)
    if (!isOn(mine)) return
    mine.servers = servers
    mine.request = { chat_id: chat.id, call_type, sfu: true, ...(voice && { voice }) }
    emit("gcall:start", mine.request)
  }

  function teardown() {
    const over = talk
    talk = null
    if (over) {
      over.mesh?.close()
      over.sfuEnd?.abort()
      over.capture?.close()
      audio.end()
    }
    store.setState({ localStream: null, peers: {}, call: null })
  }

  function leave() {
    const { call } = view()
    if (call && talk) emit("gcall:leave", { chat_id: call.chat_id })
    teardown()
  }

  /** The call went wrong for this person alone. */
  function giveUp(mine: Talk, error: string) {
    if (!isOn(mine)) return
    leave()
    notify(error, "error")
  }

  function decline(reason?: "busy") {
    const { call } = view()
    if (call?.status !== "ringing-in") return
    if (call.adhoc) {
      emit("gcall:decline", { chat_id: call.chat_id, ...(reason && { busy: true }) })
    }
    store.setState({ call: null })
  }

  function enterMesh(mine: Talk, capture: Capture, peers: number[]) {
    const { chatId } = mine
    mine.mesh?.close()
    const mesh = createMesh({
      myId: myId(),
      stream: capture.stream,
      tracks: () => capture.tracks().filter(isSeen),
      isSharing: () => capture.screen() !== null,
      servers: mine.servers,
      fetchServers: (known) => fetchIceServers(known, request),
      send: (to_user_id, data) => isOn(mine) && emit("gcall:signal", { chat_id: chatId, to_user_id, data }),
      show: (id, patch) => isOn(mine) && showPeer(chatId)(id, patch),
      isActive: () => isOn(mine) && view().call?.status === "active",
    })
    mine.mesh = mesh
    // Who comes makes the offers.
    for (const id of peers) mesh.connectLink(id, memberOf(chatId, id))
  }

  async function enterSfu(mine: Talk, capture: Capture) {
    const { chatId } = mine
    // A second connection of the same person would end the first one, and with it the call.
    mine.sfuEnd?.abort()
    mine.sfu = null
    const end = new AbortController()
    const { signal } = end
    mine.sfuEnd = end
    try {
      const chat = chatOf(chatId)
      const chatKey = chat ? await fetchChatKey(chat).catch(() => null) : null
      signal.throwIfAborted()
      const session = await joinSfu({
        chatId,
        chatKey,
        iceServers: mine.servers,
        signal,
        isOff: capture.isOff,
        onPeer: (id, stream, screen, picture) => showPeer(chatId)(id, { stream, screen, picture, reconnecting: false }),
        onLeft: (id) => showPeer(chatId)(id, null),
        onDrop: () => mine.sfu && giveUp(mine, "Связь с сервером звонков потеряна"),
      })
      mine.sfu = session
      mine.keyVersion = chatKey?.version
      // It may have changed while this connected.
      void renewKey()
      const sent = capture.tracks().map((track) => session.send(track.kind as "audio" | "video", track))
      if (mine.screen?.readyState === "live") sent.push(session.publishScreen(mine.screen))
      await Promise.all(sent)
    } catch (error) {
      if (!signal.aborted) giveUp(mine, (error as Error).message || "Не удалось войти в большой звонок")
    }
  }

  /** Somebody has left the group: it has another key, and a newcomer knows only that one. */
  async function renewKey() {
    const mine = talk
    const chat = mine?.sfu ? chatOf(mine.chatId) : undefined
    const version = chat?.key?.key_version
    if (!mine || !chat || version === undefined || version === mine.keyVersion) return
    const before = mine.keyVersion
    mine.keyVersion = version
    try {
      const key = await fetchChatKey(chat)
      if (key && mine.keyVersion === version) await mine.sfu?.setKey(key)
    } catch (error) {
      console.warn("[group call] key", error)
      // The next change of the list tries again.
      if (mine.keyVersion === version) mine.keyVersion = before
    }
  }
  const stopKeys = app.subscribe(({ chats }, old) => void (chats !== old.chats && renewKey()))

  /** An event of the call that this person is in; nothing for the others. */
  const current = (chatId: number | undefined) => {
    const { call } = view()
    return talk && call && call.chat_id === chatId && call.status !== "ringing-in" ? { mine: talk, call } : null
  }

  const events = hearCalls<GroupCallEvents>(on, {
    "gcall:ring"(ring) {
      const { chat_id, chat_name = null, adhoc = chat_id < 0, call_type = "audio", from_user, call_id = null } = ring
      setRoom(ring)
      const { call } = view()
      if (from_user.id === myId()) return
      if (adhoc && (busyElsewhere || (call && call.chat_id !== chat_id))) {
        return emit("gcall:decline", { chat_id, busy: true })
      }
      if (call) return
      const record = { chat_id, chat_name, adhoc, call_type, from_user, call_id, muted: false, camOff: false }
      store.setState({ call: { ...record, status: "ringing-in" } })
    },
    "gcall:declined"({ chat_id, user, reason }) {
      if (!current(chat_id)) return
      const name = nameOf(user, "Собеседник")
      if (reason === "busy") notify(`${name} сейчас разговаривает`)
      else notify(reason === "timeout" ? `${name} не отвечает` : `${name} отклонил(а) приглашение`)
    },
    "gcall:state"(room) {
      setRoom(room)
      const { call, peers } = view()
      const inside = new Set(room.participants.map(({ id }) => id))
      if (call?.chat_id === room.chat_id && call.status === "ringing-in" && inside.has(myId())) {
        return store.setState({ call: null })
      }
      const here = current(room.chat_id)
      if (here?.call.status !== "active") return
      const { mine } = here
      if (mine.sfu || room.sfu) {
        for (const id of Object.keys(peers).map(Number)) if (!inside.has(id)) showPeer(room.chat_id)(id, null)
        return
      }
      for (const user of room.participants) if (user.id !== myId()) mine.mesh?.ensureLink(user.id, user)
      for (const id of mine.mesh?.ids() ?? []) if (!inside.has(id)) mine.mesh?.closeLink(id)
    },
    "gcall:ended"({ chat_id, moved, reason }) {
      // At the start every group without a call says so: nothing has changed for them.
      if (!moved && view().rooms[chat_id])
        store.setState(({ rooms }) => ({ rooms: { ...rooms, [chat_id]: undefined } }))
      const { call } = view()
      if (call?.chat_id !== chat_id) return
      if (call.status === "ringing-in") return store.setState({ call: null })
      // A group's call that is just being entered begins a new one.
      if (call.status !== "active" && !call.adhoc) return
      teardown()
      if (moved) notify("Звонок продолжается на другом устройстве")
      else if (reason === "alone") notify("Звонок завершён — все вышли")
    },
    "gcall:error"({ chat_id, error }) {
      const { call } = view()
      const isEntering = call?.status === "connecting" || talk?.isReturning
      if (!call || !isEntering || (chat_id !== undefined && chat_id !== call.chat_id)) return
      teardown()
      notify(error || "Не удалось войти в звонок", "error")
    },
    "gcall:joined"(room) {
      const here = current(room.chat_id)
      const capture = here?.mine.capture
      if (!here || !capture) return
      here.mine.isReturning = false
      setRoom(room)
      const { since = Date.now() } = here.call
      update({ status: "active", since, sfu: room.sfu === true, voice: room.voice === true })
      if (room.sfu) void enterSfu(here.mine, capture)
      else enterMesh(here.mine, capture, room.peers)
    },
    "gcall:rejoined"(room) {
      const mesh = current(room.chat_id)?.mine.mesh
      if (!current(room.chat_id)) return
      setRoom(room)
      if (!mesh) return
      for (const id of room.peers) {
        if (mesh.has(id)) void mesh.restartLink(id, true)
        else emit("gcall:signal", { chat_id: room.chat_id, to_user_id: id, data: { hello: true } })
      }
      for (const id of mesh.ids()) if (!room.peers.includes(id)) mesh.closeLink(id)
    },
    "gcall:rejoin-failed"({ chat_id }) {
      const mine = current(chat_id)?.mine
      if (!mine?.request) return
      mine.isReturning = true
      for (const id of mine.mesh?.ids() ?? []) mine.mesh?.closeLink(id)
      emit("gcall:start", mine.request)
    },
    "gcall:peer-joined"({ chat_id, user }) {
      const here = current(chat_id)
      if (!here) return
      const { mine, call } = here
      if (mine.sfu || call.sfu) return showPeer(chat_id)(user.id, { user })
      if (mine.mesh?.has(user.id)) mine.mesh.closeLink(user.id, { keepTile: true })
      mine.mesh?.ensureLink(user.id, user)
      // Another page of theirs: whether it shows a screen is told once it is connected.
      showPeer(chat_id)(user.id, { screen: false })
    },
    "gcall:peer-left"({ chat_id, user_id }) {
      const mine = current(chat_id)?.mine
      if (!mine) return
      mine.mesh?.closeLink(user_id)
      showPeer(chat_id)(user_id, null)
    },
    "gcall:muted"({ chat_id, by }) {
      const here = current(chat_id)
      if (here?.call.status !== "active") return
      here.mine.capture?.mute()
      notify(`${nameOf(by, "Администратор")} выключил(а) вам микрофон`)
    },
    "gcall:signal"({ chat_id, from_user_id, data }) {
      const here = current(chat_id)
      if (data && here && !here.call.sfu) void here.mine.mesh?.takeSignal(from_user_id, data)
    },
  })

  const ask = async <K extends "gcall:invite" | "gcall:link" | "gcall:mod">(
    event: K,
    data: ClientEvents[K],
    fallback: string,
  ) => {
    const answer: RoomAnswer = await request(event, data, REQUEST_MS).catch(() => ({ error: NO_ANSWER }))
    if (!answer.ok) throw new Error(answer.error || fallback)
    return answer
  }

  /** The link may have opened the app: its connection is just being made. */
  async function waitForConnection() {
    let stop = () => {}
    const stands = new Promise<void>((done) => {
      stop = app.subscribe(({ connected }) => connected && done())
    })
    if (!app.getState().connected) await withTimeout(stands, REQUEST_MS).catch(() => {})
    stop()
  }

  /** `agree`: asks the person, who has only opened a link. */
  async function joinLink(token: string, agree?: (type: CallKind) => Promise<boolean>): Promise<void> {
    const checkFree = () => {
      const { call } = view()
      if (call && call.status !== "ringing-in") throw new Error("Вы уже в звонке")
    }
    checkFree()
    await waitForConnection()
    const find = () => ask("gcall:link", { token }, "Не удалось войти в звонок")
    let answer = await find()
    if (agree) {
      if (!(await agree(answer.call_type ?? "audio"))) return
      // An empty call ends after a while, and others may have begun the next one under this link.
      answer = await find()
      checkFree()
    }
    if (busyElsewhere) throw new Error("Сначала завершите текущий звонок")
    await start({ id: answer.chat_id!, name: answer.title || "Звонок по ссылке" }, answer.call_type ?? "audio")
  }

  function askForRooms() {
    for (const { id, type } of app.getState().chats) if (type === "group") emit("gcall:state", { chat_id: id })
  }
  const stopRooms = app.subscribe(({ chats }, old) => {
    if (chats.length !== old.chats.length) askForRooms()
  })

  const restartLinks = () =>
    timers.set("network", 600, () => {
      const mesh = view().call?.status === "active" ? talk?.mesh : null
      for (const id of mesh?.ids() ?? []) void mesh?.restartLink(id)
    })
  const stopWatch = watchSurroundings({
    onNetwork: (news) => void (news !== "perhaps" && restartLinks()),
    onSocket() {
      const { call } = view()
      if (talk && call?.status === "active") emit("gcall:rejoin", { chat_id: call.chat_id })
      else if (talk?.request) emit("gcall:start", talk.request)
      // A call may have ended while nobody heard of it: entering that one would ring everybody.
      askForRooms()
    },
    onPageGone: () => void (talk && leave()),
    onSystemHangup(chatId) {
      const { call } = view()
      if (call && [call.chat_id, systemCall?.chat_id].some((id) => String(id) === chatId)) leave()
    },
    onRingEnded(told) {
      const { call } = view()
      if (!call?.adhoc || call.status !== "ringing-in") return true
      if (!isSameCall(call, told)) return false
      store.setState({ call: null })
      return true
    },
    onSessionOver: () => stop(),
  })
  const stops = [...events.stops, stopWatch, stopKeys, stopRooms, audio.stop, actions.stop]
  askForRooms()
  actions.readStored()

  function stop() {
    if (talk) leave()
    store.setState({ call: null, rooms: {} })
    for (const end of stops.splice(0)) end()
    timers.clearAll()
  }

  return Object.assign(store, {
    start,
    joinLink,
    leave,
    decline,
    setBusyElsewhere(busy: boolean) {
      busyElsewhere = busy
    },
    raiseHand(up: boolean) {
      const { call } = view()
      if (call?.voice && call.status === "active") emit("gcall:hand", { chat_id: call.chat_id, up })
    },
    async moderate(user_id: number, action: "lower" | "mute") {
      const { call } = view()
      if (call?.voice) await ask("gcall:mod", { chat_id: call.chat_id, user_id, action }, "Не получилось")
    },
    async invite({ id: user_id }: User) {
      const { call } = view()
      if (!call?.adhoc || call.status !== "active") throw new Error("Звонок уже завершён")
      await ask("gcall:invite", { chat_id: call.chat_id, user_id }, "Не удалось позвать")
    },
    toggleMute: () => talk?.capture?.toggleMute(),
    toggleCam(): Promise<void> | undefined {
      const mine = talk
      const { call } = view()
      if (!mine?.capture || !call) return
      if (call.screen) return Promise.reject(new Error("Сначала остановите показ экрана"))
      if (mine.capture.camera()) {
        mine.capture.toggleCam()
        return
      }
      return mine.capture.addCamera().then(() => {
        if (!isOn(mine) || !mine.capture?.camera()) return
        update({ call_type: "video", camOff: false })
        void audio.setVideo(true)
      })
    },
    switchCamera: async () => talk?.capture?.switchCamera(),
    async shareScreen(on: boolean) {
      if (view().call?.status === "active") await talk?.capture?.shareScreen(on)
    },
    setBlur: async (on: boolean) => talk?.capture?.setBlur(on),
    setVoiceMask: (kind: MaskKind | null) => chooseVoiceMask(talk, kind, update),
    toggleSpeaker: audio.toggleSpeaker,
    take: events.take,
    stop,
  })
}
