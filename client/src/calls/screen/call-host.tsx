import type { CallKind } from "@contract/calls.ts"
import type { User } from "@contract/user.ts"
import { useEffect, useState } from "react"
import { useStore } from "zustand"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import { askConfirm, Layer, useToast } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import { useLocked } from "../../core/hooks/use-locked.ts"
import { createGroupEngine, type GroupCallEngine, type StartOptions } from "../group/group-engine.ts"
import { type CallEngine, createCallEngine } from "../one/call-engine.ts"
import type { CallMoved } from "../one/call-state.ts"
import type { CallHandle } from "../shared/call-handle.ts"
import { AddToCallSheet } from "./add-to-call-sheet.tsx"
import css from "./call.module.css"
import { CallDeniedSheet } from "./call-denied-sheet.tsx"
import { CallOverlay } from "./call-overlay.tsx"
import { CallWaitingBanner } from "./call-waiting-banner.tsx"
import { GroupCallOverlay } from "./group-overlay.tsx"

interface Engines {
  one: CallEngine
  group: GroupCallEngine
}

const engines = new WeakMap<AppStore, Engines>()

/** Outside the components: a screen that fails must not leave a running call without its end. */
function enginesOf(app: AppStore, handle: CallHandle): Engines {
  const known = engines.get(app)
  if (known) return known
  const made = { one: createCallEngine(app), group: createGroupEngine(app) }
  const { one, group } = made
  engines.set(app, made)
  // One call at a time: each engine hears of the other's.
  one.subscribe(({ call }, old) => {
    if (Boolean(call) !== Boolean(old.call)) group.setBusyElsewhere(call !== null)
    // Whoever has taken a call must neither hear another one ring into it nor be heard in two.
    const other = call?.status === "connecting" ? group.getState().call : null
    if (other && other.status !== "ringing-in") group.leave()
    else if (other?.adhoc) group.decline("busy")
  })
  group.subscribe(({ call }, old) => {
    if (call?.status !== old.call?.status) one.setBusyElsewhere(call !== null && call.status !== "ringing-in")
  })
  for (const [event, payload] of handle.takeEarly()) {
    one.take(event, payload)
    group.take(event, payload)
  }
  return made
}

/** Any page can lead to a link, under any words: nobody is heard or seen by that alone. Waits behind the app lock. */
const askToEnter = (type: CallKind) =>
  askConfirm({
    title: "Войти в звонок?",
    text: `Участники будут вас слышать${type === "video" ? " и видеть" : ""}.`,
    confirmLabel: "Войти",
  })

/** Runs the call engines, draws the call screens and keeps the handle up to date. */
export function CallHost({ handle, me }: { handle: CallHandle; me: User }) {
  const app = useAppStore()
  const toast = useToast()
  const [{ one, group }] = useState(() => enginesOf(app, handle))
  const { call, localStream, remoteStream, waiting, denied, moved } = useStore(one)
  const { call: groupCall, rooms, error, notice } = useStore(group)
  const [adding, setAdding] = useState(false)
  const locked = useLocked()
  const role = useApp((now) => now.chats.find(({ id }) => id === groupCall?.chat_id)?.my_role)

  const [actions] = useState(() => {
    const told = async (job: Promise<unknown>) => {
      try {
        await job
        return true
      } catch (failure) {
        tellFailure(toast, failure)
        return false
      }
    }
    const enterGroup = (chat: { id: number; name?: string | null }, type: "audio" | "video", options?: StartOptions) =>
      told(group.start(chat, type, options))
    return {
      told,
      enterGroup,
      /** A call between two goes on as one of several. */
      async goOn({ chat_id, call_type, ...options }: CallMoved) {
        // Both may have added somebody at the same moment: each hears of it twice.
        if (group.getState().call?.chat_id === chat_id) return
        await enterGroup({ id: chat_id, name: null }, call_type, options)
      },
    }
  })

  useEffect(() => {
    const { told, enterGroup } = actions
    const refuse = (text: string) => toast(text, "error")
    handle.setState({
      actions: {
        start(chat, type) {
          const inGroup = group.getState().call
          if (chat.type === "group") {
            if (one.getState().call) return refuse("Сначала завершите текущий звонок")
            if (type === "voice") void enterGroup(chat, "audio", { voice: true })
            else void enterGroup(chat, type)
          } else if (inGroup && inGroup.status !== "ringing-in") refuse("Сначала выйдите из группового звонка")
          else void told(one.startCall(chat, type === "video" ? "video" : "audio"))
        },
        joinLink(link) {
          const inGroup = group.getState().call
          if (one.getState().call) refuse("Сначала завершите текущий звонок")
          else if (inGroup && inGroup.status !== "ringing-in") refuse("Вы уже в звонке")
          else if (typeof link === "object") void told(group.joinLink(link.token))
          else void told(group.joinLink(link, askToEnter))
        },
      },
    })
  }, [handle, one, group, actions, toast])

  useEffect(() => {
    // On its way from one engine to the other it is still the same call.
    const isOne = call !== null || moved !== null
    const overLock = isOne || (groupCall !== null && (groupCall.adhoc || groupCall.status !== "ringing-in"))
    handle.setState({ busy: isOne || groupCall !== null, overLock, group: { rooms, call: groupCall } })
  }, [handle, call, moved, groupCall, rooms])

  useEffect(() => {
    if (!moved) return
    one.clearMoved()
    void actions.goOn(moved)
  }, [moved, one, actions])
  useEffect(() => {
    if (!error) return
    toast(error, "error")
    group.clearError()
  }, [error, group, toast])
  useEffect(() => {
    if (!notice) return
    toast(notice)
    group.clearNotice()
  }, [notice, group, toast])

  // While one goes over into the other, somebody may be looking for the next person.
  const canAdd = call !== null || moved !== null || groupCall?.adhoc === true
  useEffect(() => {
    if (!canAdd) setAdding(false)
  }, [canAdd])

  const join = async () => {
    const { call: ringing } = group.getState()
    if (!ringing) return
    const { chat_id, adhoc, call_type } = ringing
    const chat = adhoc ? { id: chat_id, name: null } : app.getState().chats.find(({ id }) => id === chat_id)
    if (!chat || !(await actions.enterGroup(chat, call_type))) group.decline()
  }

  const add = async (user: User) => {
    await (one.getState().call ? one.addPerson(user) : group.invite(user))
    setAdding(false)
    toast(`Вызываем ${peerName(user)}…`)
  }
  const room = groupCall ? rooms[groupCall.chat_id] : undefined
  const inside = [...(room?.participants ?? []), ...(room?.ringing ?? [])].map(({ id }) => id)

  return (
    <>
      {call && (
        <ErrorBoundary resetKey={call.status} failure={(retry) => <BrokenCall onHangup={one.hangup} onRetry={retry} />}>
          <CallOverlay
            call={call}
            localStream={localStream}
            remoteStream={remoteStream}
            locked={locked}
            onAccept={() => void one.acceptCall()}
            onReject={one.rejectCall}
            onHangup={one.hangup}
            onToggleMute={one.toggleMute}
            onToggleCam={one.toggleCam}
            onSwitchCamera={one.switchCamera}
            onShareScreen={one.shareScreen}
            onToggleSpeaker={one.toggleSpeaker}
            onEnterPip={one.enterPip}
            onSetBlur={one.setBlur}
            onSetVoiceMask={one.setVoiceMask}
            onAdd={() => setAdding(true)}
          />
        </ErrorBoundary>
      )}
      {groupCall && !call && (
        <ErrorBoundary
          resetKey={groupCall.status}
          failure={(retry) => <BrokenCall onHangup={group.leave} onRetry={retry} />}
        >
          <GroupCallOverlay
            gc={group}
            me={me}
            locked={locked}
            onJoin={() => void join()}
            onAdd={() => setAdding(true)}
            canModerate={role === "owner" || role === "admin"}
          />
        </ErrorBoundary>
      )}
      {adding && (
        <AddToCallSheet
          exclude={[me.id, ...(call ? [call.peer.id] : []), ...inside]}
          onPick={add}
          onClose={() => setAdding(false)}
        />
      )}
      <CallWaitingBanner
        waiting={waiting}
        compact={call?.pip || groupCall?.pip}
        onDecline={one.declineWaiting}
        onAnswer={one.answerWaiting}
      />
      {denied && (
        <CallDeniedSheet key={`${denied.peer.id}/${denied.call_type}`} denied={denied} onClose={one.clearDenied} />
      )}
    </>
  )
}

/** What is left of a call whose screen can't be drawn. */
function BrokenCall({ onHangup, onRetry }: { onHangup: () => void; onRetry: () => void }) {
  return (
    <Layer>
      <div className={`call-mini ${css.pill}`}>
        <b>Звонок идёт</b>
        <button type="button" className="btn sm" onClick={onRetry}>
          Открыть
        </button>
        <button type="button" className="btn danger sm" onClick={onHangup}>
          Завершить
        </button>
      </div>
    </Layer>
  )
}
