/*
 * Shows a broadcast to one viewer and lets them ask the host for a paid private talk. Socket
 * events feed the player and the phase, while a join request on each connection fetches the
 * broadcast's details and any private of one's own. The video element's own events turn the phase
 * to playing, and a timer restarts a paused picture. Listeners are set up before the join goes
 * out, so the order of the effects matters.
 */
import type { LiveInfo, LivePrivate, LivePrivateReply } from "@contract/broadcasts.ts"
import type { Chat } from "@contract/chat.ts"
import { useEffect, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useElapsedSec } from "@/core/hooks/use-elapsed-sec.ts"
import { isCovered } from "@/core/hooks/use-unseen.ts"
import { TRANSPARENT_POSTER } from "@/core/media/poster.ts"
import { api } from "@/core/net/api.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, askConfirm, Icon, IconBtn, Spinner, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { topUpOrThrow } from "@/wallet/shared/need-vlm.ts"
import css from "./live.module.css"
import { LiveOverlay } from "./live-overlay.tsx"
import { useLivePlayer } from "./live-player.ts"
import { LivePrivateBar } from "./live-private-bar.tsx"
import { fmtLiveClock, onThisClock, privateEnd } from "./live-protocol.ts"
import { LiveRoom, LiveTop } from "./live-room.tsx"
import { useLiveOverlay } from "./use-live-overlay.ts"
import { usePrivate } from "./use-private.ts"
import { useViewerCamera } from "./use-viewer-camera.ts"

type Phase = "loading" | "playing" | "ended" | "unsupported" | "error"

interface Props {
  chat: Chat
  onClose: () => void
}

export function LiveViewerScreen({ chat, onClose }: Props) {
  const app = useAppStore()
  const connected = useApp((state) => state.connected)
  const toast = useToast()
  const [info, setInfo] = useState<LiveInfo | null>(null)
  const [phase, setPhase] = useState<Phase>("loading")
  /** Why there is nothing to watch: it is over, or not paid for. */
  const [refusal, setRefusal] = useState("")
  // Set when the video waits for data and cleared when it plays on; the phase stays "playing"
  // meanwhile, so the spinner lies over the last picture.
  const [stalled, setStalled] = useState(false)
  // True when the browser has refused to play without a tap, which brings up the button for sound.
  const [needTap, setNeedTap] = useState(false)
  const { talk, showAnswer } = usePrivate(chat.id, ({ paid }, reason) => {
    const sum = paid ? ` · оплачено ${fmtCoin(paid)}` : ""
    // Good news in tone if something was paid or the viewer hung up. With no_answer and paid at 0
    // it is an error toast without a sum.
    toast(privateEnd("viewer", reason) + sum, paid > 0 || reason === "viewer_hung_up" ? "success" : "error")
  })
  // First told by the answer to the join, then kept current by live:private-state. A viewer whose
  // own private is active doesn't get the curtain.
  const [hostInPrivate, setHostInPrivate] = useState(false)
  const video = useRef<HTMLVideoElement>(null)
  const player = useLivePlayer(video, () => setPhase("unsupported"))
  const overlay = useLiveOverlay(chat.id)
  const { setViewers } = overlay
  const elapsed = useElapsedSec(info?.started_at)
  // A price of 0, or none, means no button for asking.
  const price = chat.private_price ?? 0
  const isEnded = phase === "ended"
  const isPrivate = talk?.status === "active"

  // Stands before the join effect because React runs effects in order: data that follows the join
  // at once already finds its listener.
  useEffect(() => {
    const { on, emit } = app.getState()
    const stops = [
      on("live:data", (data) => {
        if (data.chat_id === chat.id) player.push(data)
      }),
      on("live:ended", ({ chat_id }) => {
        if (chat_id === chat.id) setPhase("ended")
      }),
      on("live:private-state", (event) => {
        if (event.chat_id === chat.id) setHostInPrivate(event.on)
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      // Sent when the screen closes or the chat changes, not at each reconnect, which is why it
      // isn't in the join effect's cleanup.
      emit("live:leave", { chat_id: chat.id })
    }
  }, [app, chat.id, player])

  // Again with every new connection: the server has forgotten who watched on the old one.
  useEffect(() => {
    if (!connected) return
    // The cleanup turns it off, so a late answer for an old connection or another chat changes
    // nothing.
    let wanted = true
    const join = async () => {
      const answer = await app.getState().request("live:join", { chat_id: chat.id })
      if (!wanted) return
      // A successful join clears the old refusal, or a broadcast that ends later would still show
      // it in place of the usual words.
      setRefusal("error" in answer ? answer.error : "")
      if ("error" in answer) return setPhase("ended")
      // The server's times are moved to this device's clock before they are stored, since the
      // running clock starts from started_at.
      setInfo(onThisClock(answer))
      setViewers(answer.viewers ?? 0)
      setHostInPrivate(answer.private)
      // After an error or an end the screen waits for the picture again. "playing" stays, as a
      // reconnect needn't hide a running picture, and "unsupported" stays because joining can't
      // cure it.
      setPhase((old) => (old === "error" || old === "ended" ? "loading" : old))
      const own = api<LivePrivateReply>(`/api/channels/${chat.id}/private`)
      // A failure here is dropped: the broadcast can be watched without knowing about the private,
      // and the catch below should not take it for a failed join.
      await showAnswer(own.then((reply) => reply.private)).catch(() => {})
    }
    // Only a screen still loading turns to the error; one that plays keeps its picture.
    join().catch(() => wanted && setPhase((old) => (old === "loading" ? "error" : old)))
    return () => {
      wanted = false
    }
  }, [app, chat.id, connected, setViewers, showAnswer])
  useEffect(() => {
    // Opened without a connection, the join effect returns at once and the phase would stay
    // "loading". A later join brings it back from the error.
    if (!app.getState().connected) setPhase("error")
  }, [app])

  useEffect(() => {
    const timer = setInterval(() => {
      const element = video.current
      // Under a call it stays as silent as the call has made it.
      if (!player.buffer() || !element?.paused || isEnded || isCovered()) return
      // NotAllowedError is the browser's refusal to play without a gesture. After any other
      // failure the button is hidden and the next tick tries again.
      element.play().then(
        () => setNeedTap(false),
        (error) => setNeedTap((error as Error).name === "NotAllowedError"),
      )
    }, 1000)
    return () => clearInterval(timer)
  }, [player, isEnded])

  const [ask, asking] = useAction(async () => {
    const sure = await askConfirm({
      title: "Приват с ведущим",
      text: `Видео один на один — остальные зрители в это время ведущего не видят. ${fmtCoin(price)} за минуту: первая удерживается сразу, дальше поминутно. Завершить можно в любой момент — неиспользованная часть минуты вернётся.`,
      confirmLabel: `Позвать · ${fmtCoin(price)}/мин`,
    })
    if (!sure) return
    // The price shown in the question goes along with the request, so the server learns what the
    // person agreed to.
    const body = { expected_price: price }
    await showAnswer(api<LivePrivate>(`/api/channels/${chat.id}/private`, { method: "POST", body })).catch(topUpOrThrow)
  })
  // Serves both a pending request and a running talk. The bar that calls it is drawn only while
  // talk is set, so the id is there.
  const [end] = useAction(() => api(`/api/channel-privates/${talk?.id}/end`, { method: "POST" }))

  const isSound = info?.kind === "audio"
  // A sound broadcast never counts as shown: the avatar and the line stay, while the hidden video
  // element plays the sound.
  const isShown = phase === "playing" && !isSound
  // Until the join is answered, the chat's own name and avatar stand in for the host.
  const host = info?.host ?? { display_name: chat.name, avatar: chat.avatar }
  const line = {
    ended: refusal || "Трансляция завершена",
    unsupported: "Этот браузер не показывает трансляции. Откройте в приложении или в Chrome.",
    error: "Нет соединения",
    playing: info?.title || "Прямой эфир",
    loading: "Подключаемся к эфиру…",
  }[phase]

  return (
    <LiveRoom label={info?.title || "Прямой эфир"} onClose={onClose}>
      {/* biome-ignore lint/a11y/useMediaCaption: it happens right now */}
      <video
        ref={video}
        className={cls(css.picture, !isShown && css.unseen)}
        poster={TRANSPARENT_POSTER}
        playsInline
        onWaiting={() => setStalled(true)}
        onPlaying={() => {
          setStalled(false)
          // Media still in the buffer may start after the end was told, and it must not bring the
          // screen back to life.
          setPhase((old) => (old === "ended" ? old : "playing"))
        }}
      />
      {stalled && isShown && (
        <div className={css.stalled}>
          <Spinner size={40} />
        </div>
      )}
      {!isShown && (
        <div className={css.face}>
          <Avatar user={host} size={140} />
          <p>{line}</p>
        </div>
      )}
      {hostInPrivate && !isPrivate && !isEnded && (
        <div className={css.shut}>
          <span>🔒</span>
          <b>Ведущий в привате</b>
          <p>Эфир продолжится, когда приват закончится</p>
        </div>
      )}
      <LiveTop
        isLive={!isEnded}
        clock={info && !isEnded ? fmtLiveClock(elapsed) : undefined}
        viewers={overlay.viewers}
        onClose={onClose}
      />
      {info?.title && <p className={css.title}>{info.title}</p>}
      <div className={css.bottom}>
        {talk && <OwnPrivate chatId={chat.id} talk={talk} onEnd={() => void end()} />}
        {price > 0 && !talk && !hostInPrivate && phase === "playing" && (
          <button type="button" className={css.ask} disabled={asking} onClick={() => void ask()}>
            🔒 Приват · {fmtCoin(price)}/мин
          </button>
        )}
        {needTap && !isEnded && (
          <button
            type="button"
            className="btn primary"
            onClick={() =>
              video.current?.play().then(
                () => setNeedTap(false),
                () => {},
              )
            }
          >
            <Icon name="bell" size={18} /> Включить звук
          </button>
        )}
        <LiveOverlay chatId={chat.id} {...overlay} canWrite={!isEnded} canTip={!isEnded} />
      </div>
    </LiveRoom>
  )
}

/**
 * Exists as long as there is a private, pending or active. The camera button comes with an active
 * one, but the preview element is always mounted, hidden while the camera is off, so its ref is
 * there before the start.
 */
function OwnPrivate({ chatId, talk, onEnd }: { chatId: number; talk: LivePrivate; onEnd: () => void }) {
  const toast = useToast()
  const camera = useViewerCamera(chatId)
  const isActive = talk.status === "active"
  const { stop } = camera
  // biome-ignore lint/correctness/useExhaustiveDependencies: when the private changes
  useEffect(() => {
    // Turns the camera off if the talk stops being active while this component stays.
    if (!isActive) stop()
  }, [isActive])
  const toggle = () => {
    if (camera.on) return camera.stop()
    camera.start().catch((error) => toast(`Камера: ${(error as Error).message}`, "error"))
  }
  return (
    <>
      <LivePrivateBar p={talk} onEnd={onEnd}>
        {isActive && (
          <IconBtn name="video" title="Моя камера" className={cls(css.round, camera.on && css.on)} onClick={toggle} />
        )}
      </LivePrivateBar>
      <video
        ref={camera.previewRef}
        className={cls(css.small, css.mirrored)}
        hidden={!camera.on}
        poster={TRANSPARENT_POSTER}
        muted
        autoPlay
        playsInline
      />
    </>
  )
}
