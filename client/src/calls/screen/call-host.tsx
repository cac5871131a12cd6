import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { useEffect, useState } from "react"
import { useStore } from "zustand"
import type { AppStore } from "@/core/chats/app-store.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Guard } from "@/core/ui/guard.tsx"
import { Layer, useToast } from "@/core/ui/kit.ts"
import { type CallEngine, createCallEngine } from "../one/call-engine.ts"
import type { CallLink, StartCall } from "../shared/call-link.ts"
import css from "./call.module.css"
import { CallOverlay } from "./call-overlay.tsx"
import { CallWaitingBanner } from "./call-waiting-banner.tsx"
import { useLocked } from "./use-locked.ts"

const engines = new WeakMap<AppStore, CallEngine>()

/** Outside the components: a screen that fails must not leave a running call without its end. */
function engineOf(app: AppStore, link: CallLink): CallEngine {
  const known = engines.get(app)
  if (known) return known
  const engine = createCallEngine(app)
  engines.set(app, engine)
  for (const [event, payload] of link.takeEarly()) engine.take(event, payload)
  return engine
}

interface Props {
  link: CallLink
  me: User
}

export function CallHost({ link }: Props) {
  const app = useAppStore()
  const toast = useToast()
  const [one] = useState(() => engineOf(app, link))
  const { call, localStream, remoteStream, waiting } = useStore(one)
  const locked = useLocked()

  useEffect(() => {
    const start: StartCall = async (chat: Chat, type) => {
      try {
        await one.startCall(chat, type === "video" ? "video" : "audio")
      } catch (error) {
        tellFailure(toast, error)
      }
    }
    link.setState({ actions: { start, joinLink() {} } })
  }, [link, one, toast])
  useEffect(() => {
    link.setState({ busy: call !== null, overLock: call !== null })
  }, [link, call])

  return (
    <>
      {call && (
        <Guard subject={call.status} failure={(retry) => <BrokenCall onHangup={one.hangup} onRetry={retry} />}>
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
          />
        </Guard>
      )}
      <CallWaitingBanner
        waiting={waiting}
        compact={call?.pip}
        onDecline={one.declineWaiting}
        onAnswer={one.answerWaiting}
      />
    </>
  )
}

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
