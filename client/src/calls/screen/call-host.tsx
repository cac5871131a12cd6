/*
 * Creates the call controllers for a session and draws whatever they hold: a call between two, a
 * group call, the sheet for adding people, the banner of a waiting caller and the notice of a
 * denied call. CallHost obtains the `calls` object in an effect and passes it to CallScreens,
 * which subscribes to the direct and group stores. User actions go back to those controllers as
 * callbacks, and the stores' new state redraws the screens. Each call screen sits in its own error
 * boundary, so that a drawing failure still leaves a way to hang up.
 */
import type { User } from "@contract/user.ts"
import { useEffect, useState } from "react"
import { useStore } from "zustand"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import { Layer, useToast } from "@/core/ui/kit.ts"
import { useLocked } from "@/core/ui/use-locked.ts"
import { type Calls, callsOf } from "../calls.ts"
import type { CallHandle } from "../shared/call-handle.ts"
import { AddToCallSheet } from "./add-to-call-sheet.tsx"
import css from "./call.module.css"
import { CallDeniedSheet } from "./call-denied-sheet.tsx"
import { CallOverlay } from "./call-overlay.tsx"
import { CallWaitingBanner } from "./call-waiting-banner.tsx"
import { GroupCallOverlay } from "./group-overlay.tsx"

/** Begins the calls of this session, and draws them. */
export function CallHost({ handle, me }: { handle: CallHandle; me: User }) {
  const app = useAppStore()
  const toast = useToast()
  const [calls, setCalls] = useState<Calls>()
  // Runs after the first render, so nothing is drawn until `calls` is set. New values of `handle`,
  // `app` or `toast` fetch it again.
  useEffect(() => setCalls(callsOf(handle, app, toast)), [handle, app, toast])
  return calls && <CallScreens calls={calls} me={me} />
}

function CallScreens({ calls, me }: { calls: Calls; me: User }) {
  const { direct, group } = calls
  const { call, localStream, remoteStream, waiting, denied } = useStore(direct)
  const { call: groupCall, rooms } = useStore(group)
  const [adding, setAdding] = useState(false)
  const locked = useLocked()
  // Looked up in the chat of the group call. With no group call or no such chat it is undefined,
  // and the overlay then gets `canModerate` false.
  const role = useApp((now) => now.chats.find(({ id }) => id === groupCall?.chat_id)?.my_role)

  // People can be added to a call between two or to an ad hoc group call, but not to another group
  // call.
  const canAdd = call !== null || groupCall?.adhoc === true
  // Without this, `adding` would outlive the call and the sheet would stay open with nothing to
  // add to.
  useEffect(() => {
    if (!canAdd) setAdding(false)
  }, [canAdd])
  // Closes the sheet after the addition succeeds; if it rejects, the sheet stays open for another
  // choice.
  const add = async (user: User) => {
    await calls.add(user)
    setAdding(false)
  }
  const room = groupCall ? rooms[groupCall.chat_id] : undefined
  // Those still being rung count as inside, so they are not offered again: participants 1 and 2
  // with 3 ringing give [1, 2, 3].
  const inside = [...(room?.participants ?? []), ...(room?.ringing ?? [])].map(({ id }) => id)

  // The direct call wins when both kinds exist, so two full screens are not drawn at once. The
  // reset key is the call's status, which lets a broken screen be tried again when the call moves
  // on. The denied sheet is keyed by peer and call type, so a different denial mounts a fresh
  // sheet instead of reusing the old one's state.
  return (
    <>
      {call && (
        <ErrorBoundary
          resetKey={call.status}
          failure={(retry) => <BrokenCall onHangup={direct.hangup} onRetry={retry} />}
        >
          <CallOverlay
            call={call}
            localStream={localStream}
            remoteStream={remoteStream}
            locked={locked}
            onAccept={() => void direct.acceptCall()}
            onReject={direct.rejectCall}
            onHangup={direct.hangup}
            onToggleMute={direct.toggleMute}
            onToggleCam={direct.toggleCam}
            onSwitchCamera={direct.switchCamera}
            onShareScreen={direct.shareScreen}
            onToggleSpeaker={direct.toggleSpeaker}
            onEnterPip={direct.enterPip}
            onSetBlur={direct.setBlur}
            onSetVoiceMask={direct.setVoiceMask}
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
            onJoin={() => void calls.join()}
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
        onDecline={direct.declineWaiting}
        onAnswer={direct.answerWaiting}
      />
      {denied && (
        <CallDeniedSheet key={`${denied.peer.id}/${denied.call_type}`} denied={denied} onClose={direct.clearDenied} />
      )}
    </>
  )
}

/** What is left of a call whose screen can't be drawn. */
function BrokenCall({ onHangup, onRetry }: { onHangup: () => void; onRetry: () => void }) {
  // Uses plain elements and none of the call's state, so what broke the full screen is not read
  // again here. Hanging up goes straight to the controller and does not need that screen.
  return (
    <Layer overLock>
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
