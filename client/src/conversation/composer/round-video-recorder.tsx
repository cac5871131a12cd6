import { useEffect, useRef, useState } from "react"
import { formatDuration } from "@/core/base/format.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn, Layer, Spinner, useToast } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { ProgressRing } from "../render/media/progress-ring.tsx"
import { createRoundCamera, type RoundCamera } from "./round-camera.ts"
import css from "./round-video-recorder.module.css"

const ROUND_VIDEO_MAX_SEC = 60
const ROUND_VIDEO_MIN_MS = 700
const UNSUPPORTED = "Запись видео не поддерживается"

interface Props {
  /** The recording has begun. */
  onBegin: () => void
  /** Called once, after a recording was sent or given up. */
  onClose: () => void
  onSend: (file: File, ms: number) => void
  /** The screen goes while it records. */
  onKeep: (file: File, ms: number) => void
  /** Records as soon as the camera shows something. */
  auto?: boolean
  /** The record button of the message field is still held. */
  holding?: boolean
  /** What that button says. */
  action?: "cancel" | "send" | null
}

export function RoundVideoRecorder({
  onBegin,
  onClose,
  onSend,
  onKeep,
  auto = false,
  holding = false,
  action = null,
}: Props) {
  const toast = useToast()
  const canvas = useRef<HTMLCanvasElement>(null)
  const camera = useRef<RoundCamera | null>(null)
  const [phase, setPhase] = useState<"starting" | "preview" | "recording" | "error">("starting")
  const [error, setError] = useState("")
  const [seconds, setSeconds] = useState(0)
  const current = useRef({ onClose, onSend, onKeep, auto })
  current.current = { onClose, onSend, onKeep, auto }

  const fail = (text: string) => {
    setError(text)
    setPhase("error")
  }
  const record = () => {
    try {
      camera.current!.record()
      setPhase("recording")
      onBegin()
      navigator.vibrate?.(15)
    } catch (error) {
      console.warn("[round]", error)
      fail(UNSUPPORTED)
    }
  }
  const finish = async (how: "send" | "cancel") => {
    const used = camera.current
    if (!used) return
    camera.current = null
    if (how === "send") {
      setPhase("starting")
      const recorded = await used.finish()
      const isLong = recorded !== null && recorded.ms > ROUND_VIDEO_MIN_MS
      if (isLong && recorded.file.size > 0) current.current.onSend(recorded.file, recorded.ms)
      else if (isLong) toast(UNSUPPORTED, "error")
    }
    used.close()
    current.current.onClose()
  }
  useDismiss(LEVELS.editor, () => void finish("cancel"))

  // biome-ignore lint/correctness/useExhaustiveDependencies: opened once
  useEffect(() => {
    const opened = createRoundCamera(canvas.current!)
    camera.current = opened
    opened.open().then(
      () => {
        if (camera.current !== opened) return
        setPhase("preview")
        if (current.current.auto) record()
      },
      ({ name }) => {
        if (camera.current !== opened) return
        fail(name === "NotAllowedError" ? "Нет доступа к камере или микрофону" : "Камера недоступна")
      },
    )
    return () => {
      if (camera.current !== opened) return
      camera.current = null
      const { onKeep } = current.current
      void opened.finish().then((recorded) => {
        opened.close()
        if (recorded?.file.size && recorded.ms > ROUND_VIDEO_MIN_MS) onKeep(recorded.file, recorded.ms)
      })
    }
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each new word of the button counts once
  useEffect(() => {
    if (action) void finish(action)
  }, [action])

  const isRecording = phase === "recording"
  // biome-ignore lint/correctness/useExhaustiveDependencies: the clock runs while it records
  useEffect(() => {
    if (!isRecording) return
    const from = Date.now()
    const timer = setInterval(() => {
      const passed = Math.floor((Date.now() - from) / 1000)
      setSeconds(passed)
      if (passed >= ROUND_VIDEO_MAX_SEC) void finish("send")
    }, 250)
    return () => clearInterval(timer)
  }, [isRecording])

  return (
    <Layer>
      <div className={cls("vrec", css.screen)} role="dialog" aria-label="Видеосообщение">
        <div className={css.circle}>
          <canvas ref={canvas} className={phase === "error" ? css.hidden : undefined} />
          {phase === "starting" && <Spinner size={32} />}
          {phase === "error" && <p>{error}</p>}
          <ProgressRing done={seconds / ROUND_VIDEO_MAX_SEC} />
        </div>
        <div className={css.clock}>
          {isRecording ? (
            <>
              <i />
              {formatDuration(seconds)} / 1:00
            </>
          ) : (
            "Видеосообщение до 1 минуты"
          )}
        </div>
        <div className={css.hint}>
          {isRecording && holding && (
            <>
              <Icon name="arrowUp" size={14} /> Вверх — закрепить · влево — отмена
            </>
          )}
        </div>
        <div className={css.buttons}>
          <IconBtn name="trash" title="Отмена" onClick={() => void finish("cancel")} />
          <button
            type="button"
            className={cls(css.main, isRecording && css.sends)}
            title={isRecording ? "Отправить" : "Записать"}
            aria-label={isRecording ? "Отправить" : "Записать"}
            disabled={phase !== "preview" && !isRecording}
            onClick={() => (isRecording ? void finish("send") : record())}
          >
            {isRecording ? <Icon name="send" size={26} /> : <i />}
          </button>
          <IconBtn
            name="cameraFlip"
            title="Сменить камеру"
            disabled={phase !== "preview" && !isRecording}
            onClick={() => camera.current?.flip().catch(() => {})}
          />
        </div>
      </div>
    </Layer>
  )
}
