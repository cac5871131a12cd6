import { type ReactNode, useEffect, useState } from "react"
import { runtimePlatform } from "@/core/base/platform.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { IconBtn, useToast } from "@/core/ui/kit.ts"
import { isBlurred } from "../media/blur.ts"
import { type CaptureState, canShareScreen } from "../media/capture.ts"
import type { AudioRoute } from "../media/native-audio.ts"
import { blurErrorText, canSegment } from "../shared/segmenter.ts"
import type { MaskKind } from "../shared/voice-mask.ts"
import css from "./call.module.css"
import {
  CallButton,
  CallMoreMenu,
  CallPad,
  canPickMask,
  HANG_UP,
  type MenuItem,
  SpeakerButton,
  VoiceMaskPicker,
} from "./call-controls.tsx"
import { useVideoInputCount } from "./video.ts"

/** What went wrong, where the person can read it: over the app lock no toast is seen. */
export function useProblem(locked: boolean | undefined): [problem: string, tell: (text: string) => void] {
  const toast = useToast()
  const [problem, setProblem] = useState("")
  useEffect(() => {
    if (!problem) return
    const timer = setTimeout(setProblem, 4000, "")
    return () => clearTimeout(timer)
  }, [problem])
  return [problem, (text) => (locked ? setProblem(text) : toast(text, "error"))]
}

/** What both call engines offer. A missing one is not shown. */
interface TalkActions {
  toggleMute: () => void
  toggleCam: () => Promise<void> | undefined
  switchCamera: () => Promise<unknown>
  shareScreen?: (on: boolean) => Promise<unknown>
  setBlur?: (on: boolean) => Promise<unknown>
  setVoiceMask?: (kind: MaskKind | null) => Promise<unknown>
  toggleSpeaker?: () => Promise<unknown>
}

interface PadOptions {
  call: CaptureState & AudioRoute
  actions: TalkActions
  localStream: MediaStream | null
  isActive: boolean
  /** `isShownOff`: switched off in a call with pictures. `isSlow`: a camera has to be opened first. */
  camera: { isOn: boolean; isShownOff: boolean; isSlow: boolean; canFlip: boolean; disabled: boolean }
  /** Missing: nobody can be added now. */
  onAdd?: () => void
  items: MenuItem[]
  leave: { label: string; onClick: () => void }
  tell: (text: string) => void
}

/** The buttons of a running call, the same for two people and for many. */
export function useTalkPad({ call, actions, localStream, isActive, camera, onAdd, items, leave, tell }: PadOptions) {
  const { setBlur, setVoiceMask, shareScreen, toggleSpeaker } = actions
  const [moreOpen, setMoreOpen] = useState(false)
  const [toggleCamera, isBusy] = useAction(async () => actions.toggleCam(), tell)
  const [flip] = useAction(actions.switchCamera, tell)
  const [share] = useAction(async (on: boolean) => shareScreen?.(on), tell)
  const [speaker] = useAction(async () => toggleSpeaker?.(), tell)
  const [blur] = useAction(async (on: boolean) => {
    try {
      await setBlur?.(on)
    } catch (error) {
      throw new Error(blurErrorText(error))
    }
  }, tell)

  const picture = camera.isOn && localStream?.getVideoTracks().find(({ readyState }) => readyState === "live")
  const cameras = useVideoInputCount(camera.canFlip && localStream !== null, localStream)
  const masks = canPickMask(setVoiceMask)
  const slot = camera.canFlip && cameras > 1 ? "flip" : onAdd ? "add" : masks ? "mask" : "add"

  const menu = [...items]
  if (isActive && shareScreen && runtimePlatform === "web" && canShareScreen()) {
    const label = call.screen ? "Остановить показ экрана" : "Показать экран"
    menu.push({ key: "screen", icon: "monitor", label, onClick: () => void share(!call.screen) })
  }
  if (isActive && setBlur && picture && canSegment()) {
    const on = isBlurred(picture)
    const label = on ? "Не размывать фон" : "Размыть фон"
    menu.push({ key: "blur", icon: "blur", label, onClick: () => void blur(!on) })
  }
  const maskInMenu = masks && slot !== "mask"
  const picker = (row: boolean) => (
    <VoiceMaskPicker value={call.voiceMask} onSet={setVoiceMask} row={row} onPicked={() => setMoreOpen(false)} />
  )
  const isOpening = camera.isSlow && isBusy

  const pad: ReactNode = (
    <CallPad
      menu={
        moreOpen && <CallMoreMenu items={menu} extra={maskInMenu && picker(true)} onClose={() => setMoreOpen(false)} />
      }
    >
      <SpeakerButton call={call} onToggle={toggleSpeaker && (() => void speaker())} />
      <CallButton
        label={isOpening ? "Камера…" : "Видео"}
        icon={camera.isShownOff ? "videoOff" : "video"}
        on={camera.isShownOff || isOpening}
        title={camera.isOn ? "Выключить камеру" : "Включить камеру"}
        disabled={camera.disabled || isOpening}
        onClick={() => void toggleCamera()}
      />
      <CallButton
        label="Отключить звук"
        icon={call.muted ? "micOff" : "mic"}
        on={call.muted}
        title={call.muted ? "Включить микрофон" : "Выключить микрофон"}
        onClick={actions.toggleMute}
      />
      <CallButton
        label="Ещё"
        icon="more"
        on={moreOpen || (maskInMenu && Boolean(call.voiceMask))}
        pressed={moreOpen}
        disabled={menu.length === 0 && !maskInMenu}
        onClick={() => setMoreOpen(!moreOpen)}
      />
      {slot === "flip" && (
        <CallButton label="Перевернуть" icon="cameraFlip" title="Другая камера" onClick={() => void flip()} />
      )}
      {slot === "mask" && picker(false)}
      {slot === "add" && (
        <CallButton label="Добавить" icon="contact" title="Добавить в звонок" disabled={!onAdd} onClick={onAdd} />
      )}
      <CallButton label={leave.label} look="hang" {...HANG_UP} onClick={leave.onClick} />
    </CallPad>
  )
  const add = onAdd && slot !== "add" && (
    <IconBtn name="contact" title="Добавить в звонок" className={css.round} onClick={onAdd} />
  )
  return { pad, add, moreOpen, toggleCamera }
}

/** The upper edge of a running call. Without `onMinimise` there is nowhere to go back to. */
export function TalkTop({ onMinimise, children }: { onMinimise?: () => void; children?: ReactNode }) {
  return (
    <header className={css.top}>
      {onMinimise && (
        <IconBtn
          name="minimize"
          title="Свернуть"
          aria-label="Свернуть звонок"
          className={css.round}
          onClick={onMinimise}
        />
      )}
      <span className={css.grow} />
      {children}
    </header>
  )
}
