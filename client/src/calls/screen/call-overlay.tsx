/*
 * Draws a call between two people in one of three forms: full screen, a small pill inside the app,
 * or picture in picture. CallOverlay works out from the call's state which form applies and which
 * of the two pictures is large, then attaches the streams to the media elements after each change
 * of view. Sound goes through its own audio element, or through the native route on iOS, and not
 * through the videos. FullView adds the controls around that shared stage, and every action goes
 * back to the caller through the props.
 */
import { type ReactNode, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { hasCallSession } from "@/core/native/native.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Icon, Layer, useToast } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { IS_IOS_NATIVE, playRemoteCallAudio } from "../media/ios-route.ts"
import type { CallState } from "../one/call-state.ts"
import type { MaskKind } from "../shared/voice-mask.ts"
import css from "./call.module.css"
import { CallButton, type MenuItem } from "./call-controls.tsx"
import { CallRoom, Frame, PillButtons, Safe, useCallWindow } from "./call-frame.tsx"
import { NoPicture, Picture, useReady } from "./call-picture.tsx"
import { KeyCard } from "./key-card.tsx"
import { TalkTop, useProblem, useTalkPad } from "./talk-pad.tsx"
import { attachStream, isMirrored, liveVideo, useHiddenButtons } from "./video.ts"

interface CallOverlayProps {
  call: CallState
  localStream: MediaStream | null
  remoteStream: MediaStream | null
  /** Over the app lock nothing else can be reached: neither the app below nor a sheet or a toast. */
  locked?: boolean
  onAccept: () => void
  onReject: () => void
  onHangup: () => void
  onToggleMute: () => void
  /**
   * May return nothing instead of a promise, so callers can't chain on the result without a check.
   */
  onToggleCam: () => Promise<void> | undefined
  onSwitchCamera: () => Promise<unknown>
  onShareScreen?: (on: boolean) => Promise<unknown>
  onSetBlur?: (on: boolean) => Promise<unknown>
  onToggleSpeaker?: () => Promise<unknown>
  /**
   * Resolves to whether the window opened; FullView uses a false answer to explain the limit on
   * iPhone.
   */
  onEnterPip?: () => Promise<boolean>
  onSetVoiceMask?: (kind: MaskKind | null) => Promise<unknown>
  onAdd?: () => void
}

function statusText(call: CallState, clock: ReactNode): ReactNode {
  const { status, peerOnline, failReason, reconnecting, screen, call_type, myVideo, peerVideo } = call
  // An audio call counts as video as soon as either side turns a camera on, so its incoming text
  // changes as well.
  const video = call_type === "video" || myVideo || peerVideo
  switch (status) {
    case "ringing-out":
      return peerOnline ? "Звонок…" : "Вызов…"
    case "ringing-in":
      return video ? "Входящий видеозвонок" : "Входящий звонок"
    case "connecting":
      return "Соединение…"
    case "failed":
      return failReason || "Не удалось соединиться"
    default:
      // Reconnecting outranks screen sharing: while the link is down, the clock and the sharing
      // note give way.
      if (reconnecting) return "Переподключение…"
      return screen ? <>Вы показываете экран · {clock}</> : clock
  }
}

/** The whole screen of a call between two, its small pill, and its picture in a picture. */
export function CallOverlay(props: CallOverlayProps) {
  const { call, localStream, remoteStream, onHangup, onToggleMute, onEnterPip } = props
  const { status, call_type, myVideo = false, peerVideo = false, camOff, pip } = call
  const { level, clock, minimised, setMinimised } = useCallWindow(call)
  // The user's wish to see the own picture large; `localIsLarge` decides whether it can be
  // honoured.
  const [swapped, setSwapped] = useState(false)
  const audio = useRef<HTMLAudioElement>(null)
  const localVideo = useRef<HTMLVideoElement>(null)
  const remoteVideo = useRef<HTMLVideoElement>(null)
  const localReady = useReady(localStream)
  const remoteReady = useReady(remoteStream)

  const isActive = status === "active"
  const isVideoCall = call_type === "video"
  const hasVideo = isVideoCall || myVideo || peerVideo
  // The pictures also show before the call is active, so one can see one's own camera. "failed" is
  // not in the list, so the stage goes away then.
  const preCallVideo = hasVideo && ["ringing-in", "ringing-out", "connecting"].includes(status)
  // Picture in picture wins over the pill, and the pill over the full view, so just one form holds
  // at a time. A call that is not active can't be a pill, even if `minimised` is set.
  const isPill = minimised && isActive && !pip
  const isFull = !pip && !isPill

  // Undefined while the peer sends no live picture, even though `remoteStream` may exist for the
  // sound.
  const remotePicture = liveVideo(remoteStream)
  const showRemote = remoteStream !== null && (isVideoCall || peerVideo)
  const showLocal = isVideoCall || myVideo
  // The own picture must be large when there is no other to show: before the peer's stream
  // arrives, or in an audio call where only this side has a camera on. With call_type "audio",
  // `myVideo` true and `peerVideo` false this is true, and swapping is switched off.
  const localForced = (preCallVideo && !remoteStream) || (!isVideoCall && myVideo && !peerVideo)
  // A swap is ignored in the pill, which returns to the peer's picture, but a forced own picture
  // stays large there too.
  const localIsLarge = (swapped && showLocal && !isPill) || localForced
  const mirrored = isMirrored(localStream)

  // The sound has a stream of its own: a picture that comes or goes would interrupt it.
  const voiceTrack = remoteStream?.getAudioTracks()[0]
  // Rebuilt when the audio track itself changes, so adding or removing a video track leaves the
  // playing stream alone.
  const voice = useMemo(() => (voiceTrack ? new MediaStream([voiceTrack]) : null), [voiceTrack])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another view may have made other elements
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so a newly made element does not show a
    // frame without its stream.
    attachStream(localVideo.current, localStream)
  }, [localStream, status, isPill, hasVideo, pip])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same
  useLayoutEffect(() => {
    attachStream(remoteVideo.current, remoteStream)
    // On iOS the native route gets the voice, including null when there is none. Elsewhere the
    // element keeps its current stream until another voice arrives.
    if (IS_IOS_NATIVE) playRemoteCallAudio(voice)
    else if (voice) attachStream(audio.current, voice)
  }, [remoteStream, voice, status, isPill, hasVideo, pip])
  // Empty dependencies make this cleanup run on unmount alone; tied to the stream, it would cut
  // the native sound at every change.
  useEffect(() => () => playRemoteCallAudio(null), [])

  // The browser's own window is considered only when there is no native call session to provide
  // one.
  const browserPip = !hasCallSession() && document.pictureInPictureEnabled
  const offersPip = browserPip && hasVideo && isActive && onEnterPip !== undefined
  // Lets the browser open the window by itself through the media session. Setting an action that
  // the browser does not know throws, hence the `try`. The cleanup removes the handler, so that it
  // can't call an old `onEnterPip`.
  useEffect(() => {
    if (!offersPip) return
    const action = "enterpictureinpicture" as MediaSessionAction
    try {
      navigator.mediaSession.setActionHandler(action, () => void onEnterPip())
      return () => navigator.mediaSession.setActionHandler(action, null)
    } catch {
      // The browser has no such button.
    }
  }, [offersPip, onEnterPip])

  // Buttons may be hidden only over a picture in a steady full-screen call; while reconnecting
  // they have to stay in view.
  const [hidden, toggleButtons] = useHiddenButtons(hasVideo && isActive && isFull && !call.reconnecting)
  // Gives a handler to the small picture alone. The large one gets undefined, so a click on it
  // reaches the stage and toggles the buttons.
  const swap = (isSmall: boolean) =>
    isSmall && !isPill && !localForced
      ? (event: React.MouseEvent) => {
          // Otherwise the same click would bubble to the stage and hide or show the buttons as
          // well.
          event.stopPropagation()
          setSwapped(!swapped)
        }
      : undefined
  // Both videos stay mounted while the stage exists, and swapping changes classes, not elements,
  // so the streams need no new attachment. In the pill the peer's video needs a live picture to be
  // shown. In picture in picture the own video is left out unless it is the large one.
  const stage = (isActive || preCallVideo) && hasVideo && (
    // biome-ignore lint/a11y/noStaticElementInteractions: any key brings the buttons back
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div className={css.stage} onClick={toggleButtons}>
      <Picture
        element={remoteVideo}
        large={!localIsLarge}
        shown={showRemote && (!isPill || remotePicture !== undefined)}
        waiting={!remoteReady.ready || !remotePicture}
        onClick={swap(localIsLarge)}
        {...remoteReady.events}
      />
      <Picture
        element={localVideo}
        large={localIsLarge}
        shown={showLocal && (localIsLarge || !isPill) && !(pip && !localIsLarge)}
        waiting={!localReady.ready || camOff}
        mirrored={mirrored}
        onClick={swap(!localIsLarge)}
        {...localReady.events}
      />
      {isFull && (
        <NoPicture
          call={call}
          localIsLarge={localIsLarge}
          isOff={localIsLarge ? camOff : remoteStream !== null && !remotePicture}
          ready={localIsLarge ? localReady.ready : remoteReady.ready}
        />
      )}
    </div>
  )
  // Rendered in all three forms, because both videos are muted and this element carries the voice
  // wherever the native route does not.
  const sound = (
    // biome-ignore lint/a11y/useMediaCaption: a call
    <audio ref={audio} autoPlay />
  )

  // The small window shows avatar and name until the peer's video has drawn a frame, whereas the
  // pill falls back to the avatar when there is no live picture. In the small window an active
  // call that reconnects shows just "…", as there is little room for text.
  return (
    <Layer overLock>
      <Frame isPill={isPill} pip={pip} level={level} onRestore={() => setMinimised(false)}>
        {sound}
        {stage}
        {pip && (
          <div className={css.pipLine}>
            {!(showRemote && remoteReady.ready) && (
              <>
                <Avatar user={call.peer} size={56} />
                <b>{shownName(call.peer)}</b>
              </>
            )}
            <span>{isActive ? (call.reconnecting ? "…" : clock) : statusText(call, clock)}</span>
          </div>
        )}
        {isPill && (
          <>
            {!(showRemote && remotePicture) && <Avatar user={call.peer} size={28} />}
            <span className={css.pillText}>
              <b>{shownName(call.peer)}</b>
              <span>{clock}</span>
            </span>
            <PillButtons muted={call.muted} onToggleMute={onToggleMute} onHangup={onHangup} />
          </>
        )}
        {isFull && (
          <FullView
            {...props}
            clock={clock}
            hasVideo={hasVideo}
            isActive={isActive}
            offersPip={offersPip}
            hidden={hidden}
            videoLayout={hasVideo && (isActive || preCallVideo)}
            bothShown={showRemote && showLocal && !localForced}
            onMinimise={() => setMinimised(true)}
          />
        )}
      </Frame>
    </Layer>
  )
}

interface FullProps extends CallOverlayProps {
  clock: ReactNode
  hasVideo: boolean
  isActive: boolean
  /** The pictures fill the screen. */
  videoLayout: boolean
  /**
   * Both pictures are visible and may be swapped, which is when the hint about the small window
   * makes sense.
   */
  bothShown: boolean
  offersPip: boolean
  hidden: boolean
  onMinimise: () => void
}

function FullView(props: FullProps) {
  const { call, localStream, locked, clock, hasVideo, isActive, videoLayout, bothShown, hidden } = props
  const { status, call_type, myVideo = false, camOff, emoji, weak, weakLong, reconnecting } = call
  const toast = useToast()
  // A problem told here is shown in place of the status text, which stays readable over the lock
  // where a toast would not.
  const [problem, tell] = useProblem(locked)
  const [keyOpen, setKeyOpen] = useState(false)
  // While it rings or connects there is nowhere to go back to.
  const onMinimise = isActive ? props.onMinimise : undefined

  // Stops if the window opened. If it did not, the toast appears in the native iOS app alone;
  // elsewhere the refusal passes silently. Without `onEnterPip` the result is undefined and counts
  // as a refusal.
  const [enterPip] = useAction(async () => {
    if ((await props.onEnterPip?.()) || !IS_IOS_NATIVE) return
    toast("На iPhone окно поверх других приложений для звонка недоступно. Сверните звонок кнопкой сверху")
  })
  const items: MenuItem[] = []
  // Offered when the native session can open the window, or when the browser can and there is
  // video for it.
  if (isActive && props.onEnterPip && (hasCallSession() || props.offersPip)) {
    items.push({ key: "pip", icon: "pip", label: "Окно поверх других приложений", onClick: () => void enterPip() })
  }
  if (isActive && emoji) {
    items.push({ key: "key", icon: "lock", label: "Ключ шифрования", onClick: () => setKeyOpen(true) })
  }
  const isVideoCall = call_type === "video"
  // The two kinds of call keep the camera in different fields: a video call is on unless `camOff`,
  // an audio call is on when `myVideo` is set. So an audio call with `myVideo` true gives true
  // whatever `camOff` says.
  const cameraOn = isVideoCall ? !camOff : myVideo
  // The pad gets the actions and the camera's state and hands back its buttons, the add button and
  // `toggleCamera`, which the weak-connection notice reuses. In an audio call the camera stays
  // disabled until the call is active. Adding people is withheld over the lock, because the sheet
  // it opens could not be reached there.
  const { pad, add, toggleCamera } = useTalkPad({
    call,
    actions: {
      toggleMute: props.onToggleMute,
      toggleCam: props.onToggleCam,
      switchCamera: props.onSwitchCamera,
      shareScreen: props.onShareScreen,
      setBlur: props.onSetBlur,
      setVoiceMask: props.onSetVoiceMask,
      toggleSpeaker: props.onToggleSpeaker,
    },
    localStream,
    isActive,
    camera: {
      isOn: cameraOn,
      isShownOff: isVideoCall && camOff,
      isSlow: !isVideoCall,
      canFlip: cameraOn,
      disabled: !isVideoCall && !isActive,
    },
    onAdd: isActive && !locked ? props.onAdd : undefined,
    items,
    leave: { label: "Завершить", onClick: props.onHangup },
    tell,
  })

  // The large face gives way once the pictures fill the screen, and it pulses as calling neither
  // in an active nor in a failed call. A weak connection is not mentioned while reconnecting,
  // since the status already says more. Dropping the video is offered only if the weakness lasts
  // and the own camera is on. Ringing in shows two answer buttons; every other status, "failed"
  // included, shows the pad.
  return (
    <CallRoom
      className={cls(videoLayout && css.overPicture, hidden && css.uiHidden)}
      label={`Звонок: ${shownName(call.peer)}`}
      onBack={onMinimise}
    >
      <TalkTop onMinimise={onMinimise}>{add}</TalkTop>
      <div className={css.who}>
        {!videoLayout && (
          <div className={cls(css.face, !isActive && status !== "failed" && css.calling)}>
            <Avatar user={call.peer} size={168} />
          </div>
        )}
        <h2>{shownName(call.peer)}</h2>
        <Safe />
        <p className={css.status} role="status">
          {problem || statusText(call, clock)}
        </p>
        {isActive && weak && !reconnecting && (
          <p className={css.weak}>
            <Icon name="warn" size={15} /> Слабое соединение
            {hasVideo && weakLong && cameraOn && (
              <button type="button" className="btn sm" onClick={() => void toggleCamera()}>
                Продолжить без видео
              </button>
            )}
          </p>
        )}
        {isActive && emoji && (
          <button
            type="button"
            className={css.emoji}
            title="Ключ шифрования звонка"
            aria-label="Ключ шифрования звонка"
            onClick={() => setKeyOpen(true)}
          >
            {emoji.join(" ")}
          </button>
        )}
      </div>
      {isActive && bothShown && <p className={css.hint}>Нажмите на маленькое окно, чтобы поменять местами</p>}
      <footer className={css.bottom}>
        {status === "ringing-in" ? (
          <div ref={unasked} className={css.answer}>
            <CallButton label="Отклонить" look="hang" icon="close" iconSize={28} onClick={props.onReject} />
            <CallButton
              label="Принять"
              look="accept"
              icon={hasVideo ? "video" : "phone"}
              iconSize={28}
              onClick={props.onAccept}
            />
          </div>
        ) : (
          pad
        )}
      </footer>
      {keyOpen && emoji && <KeyCard emoji={emoji} onClose={() => setKeyOpen(false)} />}
    </CallRoom>
  )
}
