/*
 * Takes the user from a sheet of instructions to a live camera picture whose recorded slices go
 * out over the socket. The feed owns the camera and the recorder, while this component supplies
 * the server's side: the start request, its renewal and the stop message. A start opens the
 * camera, asks the server and then records, in that order. The check ends when the server says so,
 * when a renewal is refused or when the component goes away.
 */
import { useEffect, useRef, useState } from "react"
import { tellFailure, useAction } from "@/core/hooks/use-action.ts"
import { TRANSPARENT_POSTER } from "@/core/media/poster.ts"
import { pickMime } from "@/core/media/recorder-mime.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { IconBtn, Layer, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { createCameraFeed } from "./camera-feed.ts"
import css from "./live.module.css"
import { useFeed } from "./use-feed.ts"

/**
 * Only the cap of 30 frames binds; the rest are wishes, so a camera without 960×720 still opens.
 */
const PICTURE = { width: { ideal: 960 }, height: { ideal: 720 }, frameRate: { ideal: 24, max: 30 } }
const SOUND = { echoCancellation: true, noiseSuppression: true }
const BITS = { audioBitsPerSecond: 48_000, videoBitsPerSecond: 900_000 }

const pickCamCheckMime = () => pickMime(["video/webm;codecs=vp8,opus", "video/webm;codecs=vp9,opus", "video/webm"])

interface Props {
  channelId: number
  onClose: () => void
}

/** The owner of an 18+ channel shows themselves to a moderator, above the chat in which the moderator writes. */
export function AdultCamCheck({ channelId, onClose }: Props) {
  const app = useAppStore()
  const toast = useToast()
  // It only goes from "ask" to "live": an ended check closes the whole component instead of
  // returning to the instructions.
  const [phase, setPhase] = useState<"ask" | "live">("ask")
  const [viewers, setViewers] = useState(0)
  const channel = { channel_id: channelId }
  // The feed is built once but `onClose` may differ at each render, so the feed and the listeners
  // reach it through this ref.
  const close = useRef(onClose)
  close.current = onClose

  const [feed] = useState(() => {
    // Serves the first start and each renewal. An error in the answer becomes an exception, so
    // that both callers handle it in their own `catch`.
    const begin = async () => {
      const answer = await app.getState().request("adultcam:start", { ...channel, mime: pickCamCheckMime() })
      if (answer.error) throw new Error(answer.error)
      setViewers(answer.viewers ?? 0)
    }
    const camera = createCameraFeed({
      ask: (facingMode) => navigator.mediaDevices.getUserMedia({ audio: SOUND, video: { facingMode, ...PICTURE } }),
      // Three outcomes steer the feed: true starts the recorder anew on the current stream, false
      // stops it and calls `onOver`, and a throw leaves the recorder in place for the next
      // reconnection.
      async renew() {
        try {
          await begin()
          return true
        } catch (error) {
          // Without an answer the next connection asks again.
          if (!app.getState().connected) throw error
          // The socket is up, so asking again at the next connection is no way out: the user is
          // told and the feed gives up.
          tellFailure(toast, error)
          return false
        }
      },
      onOver: () => close.current(),
    })
    return { ...camera, begin }
  })
  const { facing, muted, preview } = useFeed(feed)

  useEffect(() => {
    const { on, emit } = app.getState()
    const stops = [
      on("adultcam:viewers", (event) => {
        if (event.channel_id === channelId) setViewers(event.viewers)
      }),
      on("adultcam:ended", ({ channel_id, reason }) => {
        // Nothing is recorded before the start is through or after a stop, so an end that comes
        // then neither shows a toast nor closes anything.
        if (channel_id !== channelId || !feed.isOn()) return
        // Stopping first makes `isOn()` false, so the cleanup that follows the closing doesn't
        // send "adultcam:stop" for a check the server has already ended.
        feed.stop()
        toast(reason === "decided" ? "Проверка завершена — камера выключена" : "Камера выключена", "info")
        close.current()
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      // Must come before `feed.close()`, which drops the recorder: asked after it, `isOn()` would
      // be false and the server would not be told.
      if (feed.isOn()) emit("adultcam:stop", { channel_id: channelId })
      feed.close()
    }
  }, [app, channelId, feed, toast])

  const [start, starting] = useAction(async () => {
    const mimeType = pickCamCheckMime()
    if (!mimeType) {
      throw new Error(
        "На этом устройстве камера для проверки не работает. Откройте Vellomirk на Android или на компьютере.",
      )
    }
    // The camera comes first, so a refused permission never gets as far as the start request.
    // Recording comes last, so the first slice follows the server's consent.
    try {
      await feed.open()
      await feed.begin()
      feed.record({ mimeType, ...BITS }, (data) => {
        const { connected, emit } = app.getState()
        // Slices made while the socket is down are dropped, not queued; a renewal begins a new
        // recording.
        if (connected) emit("adultcam:chunk", { ...channel, data })
      })
    } catch (error) {
      // It may have begun all the same: its answer was lost, or came after the sheet had closed.
      app.getState().emit("adultcam:stop", channel)
      // Only the tracks are stopped. `feed.close()` would be final, as each later `open` throws,
      // and the user could not try again from the same sheet.
      for (const track of feed.getState().stream?.getTracks() ?? []) track.stop()
      // This is the name under which `getUserMedia` reports a refused permission; other errors
      // pass on unchanged.
      const isRefused = (error as Error).name === "NotAllowedError"
      throw isRefused ? new Error("Разрешите Vellomirk доступ к камере и микрофону в настройках телефона") : error
    }
    setPhase("live")
  })
  const [flip] = useAction(() => feed.flip())

  if (phase === "ask") {
    return (
      <Sheet open title="Камера для проверки" onClose={onClose}>
        <div className={css.steps}>
          <p>Камеру увидит только модератор Vellomirk. Вы его не видите, запись не ведётся.</p>
          <ol>
            <li>Посмотрите в камеру.</li>
            <li>Поднесите к лицу паспорт — страницу с фото.</li>
            <li>Выполняйте просьбы модератора — они приходят в этот чат.</li>
          </ol>
          <button type="button" className="btn primary block" disabled={starting} onClick={() => void start()}>
            {starting ? <Spinner size={20} /> : "Включить камеру"}
          </button>
        </div>
      </Sheet>
    )
  }
  return (
    <Layer>
      <section className={css.check} aria-label="Камера для проверки">
        <video
          ref={preview}
          className={cls(facing === "user" && css.mirrored)}
          poster={TRANSPARENT_POSTER}
          muted
          autoPlay
          playsInline
        />
        <p className={css.watched} role="status">
          {viewers > 0 ? "● Модератор смотрит" : "Ждём модератора…"}
        </p>
        <div>
          <IconBtn
            name={muted ? "micOff" : "mic"}
            title={muted ? "Включить микрофон" : "Выключить микрофон"}
            onClick={feed.mute}
          />
          <IconBtn name="refresh" title="Другая камера" onClick={() => void flip()} />
          <button type="button" className="btn danger sm" onClick={onClose}>
            Выключить
          </button>
        </div>
      </section>
    </Layer>
  )
}
