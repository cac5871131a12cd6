/*
 * Lets a channel's host set up a broadcast, run it and talk to one viewer in private. A host
 * object made once per mount holds the phase, the kind and the feed; the screen subscribes to it
 * and draws either the setup form or the live controls. The private part stands apart, with its
 * own socket listeners and its own player for the viewer's picture, and is mounted only while the
 * broadcast is live.
 */
import type { LivePrivate } from "@contract/broadcasts.ts"
import type { Chat } from "@contract/chat.ts"
import { useCallback, useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { useAction } from "@/core/hooks/use-action.ts"
import { useElapsedSec } from "@/core/hooks/use-elapsed-sec.ts"
import { TRANSPARENT_POSTER } from "@/core/media/poster.ts"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Avatar, IconBtn, Segments, useToast } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./live.module.css"
import { createLiveHost } from "./live-host.ts"
import { LiveOverlay } from "./live-overlay.tsx"
import { useLivePlayer } from "./live-player.ts"
import { LivePrivateBar } from "./live-private-bar.tsx"
import { fmtLiveClock, privateEnd } from "./live-protocol.ts"
import { LiveRoom, LiveTop } from "./live-room.tsx"
import { useFeed } from "./use-feed.ts"
import { useLiveOverlay } from "./use-live-overlay.ts"
import { usePrivate } from "./use-private.ts"

const TITLE_MAX = 120
/**
 * `as const` keeps the keys as the literals "video" and "audio" instead of plain strings, which
 * matters as the chosen one goes straight to `host.open`.
 */
const KINDS = [
  { key: "video", label: "Видео" },
  { key: "audio", label: "Только звук" },
] as const

interface Props {
  chat: Chat
  onClose: () => void
}

export function LiveHostScreen({ chat, onClose }: Props) {
  const app = useAppStore()
  const toast = useToast()
  // The initialiser form keeps one host across renders; calling `createLiveHost` in the body would
  // make another at each keystroke in the title.
  const [host] = useState(() => createLiveHost({ app, chatId: chat.id, toast }))
  const { phase, kind, startedAt } = useStore(host)
  const { facing, muted, preview } = useFeed(host.feed)
  const [title, setTitle] = useState("")
  const overlay = useLiveOverlay(chat.id)
  const elapsed = useElapsedSec(startedAt)
  // "starting" doesn't count as live: the form stays in place then, with the choice of kind and
  // the submit button disabled.
  const isLive = phase === "live"

  // The video kind is opened at once, before any choice is made; the segments in the form later
  // call the same `open` with the kind picked.
  useEffect(() => {
    host.open("video")
    // The event names its chat, and an end in another one must leave this broadcast alone.
    const stop = app.getState().on("live:ended", ({ chat_id }) => {
      if (chat_id === chat.id) host.ended()
    })
    // The listener goes first, so a "live:ended" that comes after the closing no longer reaches
    // this host. The button "Завершить" only calls `onClose`; the host is closed here, once the
    // parent takes the screen away.
    return () => {
      stop()
      host.close()
    }
  }, [app, host, chat.id])

  return (
    <LiveRoom label="Прямой эфир" onClose={onClose}>
      {kind === "video" ? (
        <video
          ref={preview}
          className={cls(css.picture, facing === "user" && css.mirrored)}
          poster={TRANSPARENT_POSTER}
          muted
          autoPlay
          playsInline
        />
      ) : (
        <div className={css.face}>
          <Avatar user={{ display_name: chat.name, avatar: chat.avatar }} size={140} />
        </div>
      )}
      <LiveTop
        clock={isLive ? fmtLiveClock(elapsed) : undefined}
        viewers={isLive ? overlay.viewers : undefined}
        isLive={isLive}
        title={isLive ? undefined : chat.name}
        onClose={onClose}
      />
      <div className={css.bottom}>
        {isLive ? (
          <>
            <Private chatId={chat.id} />
            <LiveOverlay chatId={chat.id} {...overlay} />
            <div className={css.controls}>
              <IconBtn
                name={muted ? "micOff" : "mic"}
                title={muted ? "Включить микрофон" : "Выключить микрофон"}
                className={cls(css.round, muted && css.on)}
                onClick={host.feed.mute}
              />
              {kind === "video" && (
                <IconBtn
                  name="cameraFlip"
                  title="Другая камера"
                  className={css.round}
                  onClick={() => void host.flip()}
                />
              )}
              <button type="button" className="btn danger" onClick={onClose}>
                Завершить
              </button>
            </div>
          </>
        ) : (
          <form className={css.setup} onSubmit={inPage(() => void host.start(title))}>
            <Segments
              label="Что передавать"
              choices={KINDS}
              value={kind}
              disabled={phase === "starting"}
              onChange={host.open}
            />
            <input
              className="input"
              value={title}
              maxLength={TITLE_MAX}
              placeholder="Название трансляции (необязательно)"
              aria-label="Название трансляции"
              onChange={(event) => setTitle(event.target.value)}
            />
            <button type="submit" className="btn primary block" disabled={phase === "starting"}>
              {phase === "starting" ? "Запуск…" : "Начать трансляцию"}
            </button>
            <p>Подписчики получат уведомление. Смотреть можно с телефона и компьютера.</p>
          </form>
        )}
      </div>
    </LiveRoom>
  )
}

/** A viewer who asks for the host, or has them for themselves. */
function Private({ chatId }: { chatId: number }) {
  const app = useAppStore()
  const toast = useToast()
  const [viewerCamOn, setViewerCamOn] = useState(false)
  const picture = useRef<HTMLVideoElement>(null)
  const player = useLivePlayer(picture)
  // Hiding the element and clearing the player go together, both when the viewer's camera goes off
  // and when the talk ends. `useCallback` keeps the function the same between renders; as a
  // dependency of the effect below, a new one each time would subscribe anew at each render.
  const hide = useCallback(() => {
    setViewerCamOn(false)
    player.clear()
  }, [player])
  const { talk, showAnswer } = usePrivate(chatId, ({ earned }, reason) => {
    hide()
    // With nothing earned, zero or missing, the toast gives just the reason and is neutral;
    // otherwise the sum is added and it shows as a success.
    const sum = earned ? ` · вам ${fmtCoin(earned)}` : ""
    toast(privateEnd("host", reason) + sum, earned ? "success" : "info")
  })

  useEffect(() => {
    // This `on` subscribes; inside the "live:pcam" handler the same name is the event's flag for
    // the viewer's camera.
    const { on } = app.getState()
    const stops = [
      on("live:pcam", ({ chat_id, on }) => {
        if (chat_id !== chatId) return
        if (on) setViewerCamOn(true)
        else hide()
      }),
      on("live:pdata", ({ chat_id, first, mime, data }) => {
        // The first slice of a recording carries its type and tells the player to begin afresh;
        // later ones are bare data that continue it. Slices are pushed whether or not the picture
        // is shown.
        if (chat_id === chatId) player.push(first ? { fresh: true, mime, data } : { data })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, chatId, player, hide])

  // Without a talk the path would end in "undefined", but both requests are made only from the
  // bar, which is drawn only while there is a talk.
  const path = `/api/channel-privates/${talk?.id}`
  // `showAnswer` gets the promise of the request, not its result, so it is in charge from the
  // moment of the tap.
  const [answer, answering] = useAction((accept: boolean) =>
    showAnswer(api<LivePrivate>(`${path}/answer`, { method: "POST", body: { accept } })),
  )
  const [end] = useAction(() => api(`${path}/end`, { method: "POST" }))
  // The bar's one end button has two meanings: while the talk is pending it declines, sending
  // `accept: false`, and after that it ends the talk.
  return (
    <>
      {talk && (
        <LivePrivateBar p={talk} host onEnd={() => void (talk.status === "pending" ? answer(false) : end())}>
          {talk.status === "pending" && (
            <button type="button" className="btn primary sm" disabled={answering} onClick={() => void answer(true)}>
              Принять
            </button>
          )}
        </LivePrivateBar>
      )}
      {/* The player needs it before the first picture comes. */}
      <video
        ref={picture}
        className={css.small}
        hidden={!viewerCamOn}
        poster={TRANSPARENT_POSTER}
        muted
        autoPlay
        playsInline
      />
    </>
  )
}
