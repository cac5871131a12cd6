/*
 * Shows the offered update in a sheet that fits its host: the desktop shell installs a finished
 * download, the browser reloads into the new version, Android downloads a package and opens the
 * system's installer. UpdateSheet picks the variant by the offer's marks and gives each the same
 * way to put it off. The variants hold their own progress state and draw through one frame, which
 * can be closed only when it gets a handler for it.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react"
import { desktopBridge } from "@/core/base/platform.ts"
import { writeKey } from "@/core/base/storage.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { Icon, Sheet } from "@/core/ui/kit.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { downloadUpdate, mayInstall, openInstallSettings } from "./android-update.ts"
import { applyWebUpdate } from "./browser-update.ts"
import type { AndroidUpdate, DesktopUpdate, UpdateInfo, WebUpdate } from "./update-info.ts"
import css from "./update-sheet.module.css"

/**
 * The default takes any kind of offer; each variant below narrows it to its own.
 */
interface Props<U = UpdateInfo> {
  update: U
  onClose: () => void
}

/**
 * Closing a sheet in any variant counts as putting the update off, so the time is stored before
 * the caller's onClose runs.
 */
export function UpdateSheet({ update, onClose }: Props) {
  const postpone = () => {
    // Desktop offers carry no code, so their name identifies the version; a web offer with code 0
    // falls back to its name too.
    writeKey("vm_update_snooze", JSON.stringify({ code: update.code || update.name, t: Date.now() }))
    onClose()
  }
  if (update.desktop) return <DesktopSheet update={update} onClose={postpone} />
  if (update.web) return <WebSheet update={update} onClose={postpone} />
  return <AndroidSheet update={update} onClose={postpone} />
}

/**
 * A web offer has an empty name when the version request failed.
 */
const titleOf = ({ name }: UpdateInfo) => (name ? `Вышла версия ${name}` : "Вышла новая версия")
const currentOf = ({ installedName }: UpdateInfo) => `У вас ${installedName || "старая версия"}.`

interface FrameProps {
  title: string
  text: ReactNode
  failed?: boolean
  /** How much is downloaded, 0 to 100. */
  percent?: number
  /** Missing while there is no way back. */
  onClose?: () => void
  children?: ReactNode
}

/**
 * The progress bar depends on percent being given at all, so 0 still draws an empty bar.
 */
function Frame({ title, text, failed, percent, onClose, children }: FrameProps) {
  return (
    <Sheet open title={title} onClose={onClose}>
      <div ref={unasked} className={css.update}>
        <span className={`sign ${css.icon}`}>
          <Icon name="download" size={30} />
        </span>
        <p className={failed ? css.failed : undefined} role="status">
          {text}
        </p>
        {percent !== undefined && <progress className={css.progress} value={percent} max={100} />}
        {children}
      </div>
    </Sheet>
  )
}

function Later({ onClick }: { onClick: () => void }) {
  return (
    <button type="button" className="btn ghost block" onClick={onClick}>
      Позже
    </button>
  )
}

function Go({ children, disabled, onClick }: { children: string; disabled?: boolean; onClick: () => void }) {
  return (
    <button type="button" className="btn primary block" disabled={disabled} onClick={onClick}>
      {children}
    </button>
  )
}

/** The shell restarts within seconds. One whose installer has failed must not keep the app covered. */
const INSTALL_MS = 60_000

function DesktopSheet({ update, onClose }: Props<DesktopUpdate>) {
  const [installing, setInstalling] = useState(false)
  // After a minute the timer passes false to setInstalling, and the buttons come back. Unmounting
  // clears it, and clearing undefined does nothing.
  useEffect(() => {
    const timer = installing ? setTimeout(setInstalling, INSTALL_MS, false) : undefined
    return () => clearTimeout(timer)
  }, [installing])
  // The shell may send fractions or no number at all: 10.4 is shown as 10, a missing one as 0.
  const percent = Math.round(update.percent ?? 0)
  const title = titleOf(update)
  if (installing) return <Frame title={title} text="Устанавливаем обновление, Vellomirk откроется сам…" />

  const ready = update.state === "ready"
  const install = () => {
    setInstalling(true)
    desktopBridge?.installUpdate?.()
  }
  return (
    <Frame
      title={title}
      text={
        ready
          ? `${currentOf(update)} Обновление уже скачано — приложение перезапустится за несколько секунд. Чаты и ключи сохранятся.`
          : `Скачиваем обновление… ${percent}%`
      }
      percent={ready ? undefined : percent}
      onClose={onClose}
    >
      <Go disabled={!ready} onClick={install}>
        Обновить
      </Go>
      <Later onClick={onClose} />
    </Frame>
  )
}

function WebSheet({ update, onClose }: Props<WebUpdate>) {
  const [applying, setApplying] = useState(false)
  const title = titleOf(update)
  if (applying) return <Frame title={title} text="Перезапускаем…" />

  // If the page really reloads, the last line is not reached. It matters when the person chose to
  // stay: applyWebUpdate then ends after its wait, and the buttons return.
  const apply = async () => {
    setApplying(true)
    await applyWebUpdate()
    setApplying(false)
  }
  return (
    <Frame
      title={title}
      text={`${currentOf(update)} Новая версия уже скачана — приложение перезапустится за секунду. Чаты и ключи сохранятся.`}
      onClose={onClose}
    >
      <Go onClick={() => void apply()}>Обновить</Go>
      <Later onClick={onClose} />
    </Frame>
  )
}

/**
 * A press leads from "ask" to "loading", or to "allow" when installing isn't permitted yet.
 * Loading ends in "done" or "error", and from both the download can be started again.
 */
type UpdateSheetStep = "ask" | "allow" | "loading" | "done" | "error"

function AndroidSheet({ update, onClose }: Props<AndroidUpdate>) {
  const [step, setStep] = useState<UpdateSheetStep>("ask")
  const [percent, setPercent] = useState(0)
  const [error, setError] = useState("")
  // A ref and not state: a second call has to see it at once, before the next render.
  const busy = useRef(false)
  const isMounted = useMounted()
  // Build 7 with min_code 8 is forced, build 8 is not; a min_code of 0 forces nobody.
  const forced = update.installed < (update.min_code || 0)

  const download = async () => {
    // The return from the system's settings and a press may both ask for it.
    if (busy.current) return
    busy.current = true
    try {
      // Only an explicit false stops here. When the system doesn't tell, the answer is undefined
      // and the download is tried anyway. The early return still passes through finally, which
      // frees the ref.
      if ((await mayInstall()) === false) return setStep("allow")
      setStep("loading")
      setPercent(0)
      await downloadUpdate(update, setPercent)
      // The installer is open, which doesn't mean that the person went through with it; hence the
      // button to try again in this step.
      setStep("done")
    } catch (failure) {
      setError((failure as Error).message || "Не удалось скачать")
      setStep("error")
    } finally {
      busy.current = false
    }
  }

  // Lets the listener below call the download of the latest render without being attached anew at
  // each one.
  const goOn = useEffectEvent(download)
  useEffect(() => {
    if (step !== "allow") return
    const look = async () => {
      if (document.visibilityState !== "visible") return
      // Stricter than the download itself: without a press, only a clear yes goes on. The sheet
      // may have been closed while the system was asked, so that is checked after the answer.
      if ((await mayInstall()) && isMounted()) await goOn()
    }
    document.addEventListener("visibilitychange", look)
    return () => document.removeEventListener("visibilitychange", look)
  }, [step, isMounted])

  const again = () => void download()
  // A forced update gets no such button, and the frame below gets no onClose either.
  const later = !forced && <Later onClick={onClose} />
  // The text and buttons of each step; "loading" has no buttons, as a running download can't be
  // cancelled from here.
  const steps: Record<UpdateSheetStep, [text: string, buttons?: ReactNode]> = {
    ask: [
      `${currentOf(update)} Обновление скачается прямо здесь — сайт открывать не нужно.`,
      <>
        <Go onClick={again}>Обновить</Go>
        {later}
      </>,
    ],
    allow: [
      "Один раз разрешите приложению устанавливать обновления: откроются настройки — включите «Разрешить из этого источника» и вернитесь назад.",
      <>
        <Go onClick={() => void openInstallSettings()}>Открыть настройки</Go>
        <button type="button" className="btn ghost block" onClick={again}>
          Я разрешил — продолжить
        </button>
      </>,
    ],
    loading: [`Скачиваем обновление… ${percent}%`],
    done: [
      "Открылась установка — нажмите «Обновить» / «Установить». Чаты и ключи сохранятся.",
      <button key="again" type="button" className="btn ghost block" onClick={again}>
        Установщик не открылся — ещё раз
      </button>,
    ],
    error: [
      error,
      <>
        <Go onClick={again}>Попробовать ещё раз</Go>
        {later}
      </>,
    ],
  }
  const [text, buttons] = steps[step]
  return (
    <Frame
      title={titleOf(update)}
      text={text}
      failed={step === "error"}
      percent={step === "loading" ? percent : undefined}
      onClose={forced || step === "loading" ? undefined : onClose}
    >
      {buttons}
    </Frame>
  )
}
