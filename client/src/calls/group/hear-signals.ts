import type { GroupCallEvents } from "@contract/group-calls.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { hearCalls } from "../media/call-events.ts"
import type { Connecting } from "./connecting.ts"
import type { CurrentRoom } from "./current-room.ts"
import { nameOf } from "./group-state.ts"

/** What the service tells of calls of several people. */
export function hearSignals(app: AppStore, room: CurrentRoom, connecting: Connecting, isBusyElsewhere: () => boolean) {
  const { emit, on } = app.getState()
  const { store, view, update, setRoom, showPeer, inside, notify } = room
  const myId = () => app.getState().user.id
  const dropCall = () => store.setState({ call: null })

  return hearCalls<GroupCallEvents>(on, {
    "gcall:ring"(ring) {
      const { chat_id, chat_name = null, adhoc = chat_id < 0, call_type = "audio", from_user, call_id = null } = ring
      setRoom(ring)
      const { call } = view()
      if (from_user.id === myId()) return
      if (adhoc && (isBusyElsewhere() || (call && call.chat_id !== chat_id))) {
        return emit("gcall:decline", { chat_id, busy: true })
      }
      if (call) return
      const record = { chat_id, chat_name, adhoc, call_type, from_user, call_id, muted: false, camOff: false }
      store.setState({ call: { ...record, status: "ringing-in" } })
    },
    "gcall:declined"({ chat_id, user, reason }) {
      if (!inside(chat_id)) return
      const name = nameOf(user, "Собеседник")
      if (reason === "busy") notify(`${name} сейчас разговаривает`)
      else notify(reason === "timeout" ? `${name} не отвечает` : `${name} отклонил(а) приглашение`)
    },
    "gcall:state"(state) {
      setRoom(state)
      const { call, peers } = view()
      const participants = new Set(state.participants.map(({ id }) => id))
      if (call?.chat_id === state.chat_id && call.status === "ringing-in" && participants.has(myId())) {
        return dropCall()
      }
      const here = inside(state.chat_id)
      if (here?.call.status !== "active") return
      const { mine } = here
      if (mine.sfu || state.sfu) {
        for (const id of Object.keys(peers).map(Number)) if (!participants.has(id)) showPeer(state.chat_id)(id, null)
        return
      }
      for (const user of state.participants) if (user.id !== myId()) mine.mesh?.ensureLink(user.id, user)
      for (const id of mine.mesh?.ids() ?? []) if (!participants.has(id)) mine.mesh?.closeLink(id)
    },
    "gcall:ended"({ chat_id, moved, reason }) {
      // At the start every group without a call says so: nothing has changed for them.
      if (!moved && view().rooms[chat_id])
        store.setState(({ rooms }) => ({ rooms: { ...rooms, [chat_id]: undefined } }))
      const { call } = view()
      if (call?.chat_id !== chat_id) return
      if (call.status === "ringing-in") return dropCall()
      // A group's call that is just being entered begins a new one.
      if (call.status !== "active" && !call.adhoc) return
      room.teardown()
      if (moved) notify("Звонок продолжается на другом устройстве")
      else if (reason === "alone") notify("Звонок завершён — все вышли")
    },
    "gcall:error"({ chat_id, error }) {
      const { call } = view()
      const isEntering = call?.status === "connecting" || room.talk()?.isReturning
      if (!call || !isEntering || (chat_id !== undefined && chat_id !== call.chat_id)) return
      room.teardown()
      notify(error || "Не удалось войти в звонок", "error")
    },
    "gcall:joined"(state) {
      const here = inside(state.chat_id)
      const { capture, request } = here?.mine ?? {}
      // Not asked for yet, it lets in somebody who has left since and is just coming back.
      if (!here || !capture || !request) return
      here.mine.isReturning = false
      setRoom(state)
      const { since = Date.now() } = here.call
      update({ status: "active", since, sfu: state.sfu === true, voice: state.voice === true })
      if (state.sfu) void connecting.enterSfu(here.mine, capture)
      else connecting.enterMesh(here.mine, capture, state.peers)
    },
    "gcall:rejoined"(state) {
      const mesh = inside(state.chat_id)?.mine.mesh
      if (!inside(state.chat_id)) return
      setRoom(state)
      if (!mesh) return
      for (const id of state.peers) {
        if (mesh.has(id)) void mesh.restartLink(id, true)
        else emit("gcall:signal", { chat_id: state.chat_id, to_user_id: id, data: { hello: true } })
      }
      for (const id of mesh.ids()) if (!state.peers.includes(id)) mesh.closeLink(id)
    },
    "gcall:rejoin-failed"({ chat_id }) {
      const mine = inside(chat_id)?.mine
      if (!mine?.request) return
      mine.isReturning = true
      for (const id of mine.mesh?.ids() ?? []) mine.mesh?.closeLink(id)
      emit("gcall:start", mine.request)
    },
    "gcall:peer-joined"({ chat_id, user }) {
      const here = inside(chat_id)
      if (!here) return
      const { mine, call } = here
      if (mine.sfu || call.sfu) return showPeer(chat_id)(user.id, { user })
      if (mine.mesh?.has(user.id)) mine.mesh.closeLink(user.id, { keepTile: true })
      mine.mesh?.ensureLink(user.id, user)
      // Another page of theirs: whether it shows a screen is told once it is connected.
      showPeer(chat_id)(user.id, { screen: false })
    },
    "gcall:peer-left"({ chat_id, user_id }) {
      const mine = inside(chat_id)?.mine
      if (!mine) return
      mine.mesh?.closeLink(user_id)
      showPeer(chat_id)(user_id, null)
    },
    "gcall:muted"({ chat_id, by }) {
      const here = inside(chat_id)
      if (here?.call.status !== "active") return
      here.mine.capture?.mute()
      notify(`${nameOf(by, "Администратор")} выключил(а) вам микрофон`)
    },
    "gcall:signal"({ chat_id, from_user_id, data }) {
      const here = inside(chat_id)
      if (data && here && !here.call.sfu) void here.mine.mesh?.takeSignal(from_user_id, data)
    },
  })
}
