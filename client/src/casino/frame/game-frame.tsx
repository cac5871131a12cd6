/*
 * Launches a game, shows the provider's page in an iframe and sees to it that the session is
 * closed again. There are several ways out: the player leaves, switches to their own money, the
 * parent unmounts the frame, or the launch is answered too late. They share two refs, `over` and
 * `sessionId`; the first way taken sets `over`, and the others then stand back. Messages from the
 * iframe reach `hear` after a check of their sender. In bonus mode the bonus is also polled, and a
 * panel covers the game when it has ended.
 */
import type { CasinoBonus, CasinoBonusState, CasinoGame, GameFrameMessage, GameSession } from "@contract/casino.ts"
import { useEffect, useEffectEvent, useRef, useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useFrameGuard } from "@/core/native/desktop.ts"
import { lockOrientation } from "@/core/native/screen.ts"
import { type ApiError, api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { IconBtn, Layer, Modal, Spinner, useToast } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { needVlm } from "@/wallet/shared/need-vlm.ts"
import css from "./game-frame.module.css"
import { closeGame, type FrameMode, launchGame, type PendingWin, pendingText } from "./launch.ts"

/**
 * Counted from the launch's answer, not from its request; after 8 seconds the loading text
 * explains the wait.
 */
const SLOW_MS = 8000
/**
 * How often the bonus is asked for again while it is being played.
 */
const BONUS_MS = 10_000

interface Props {
  game: CasinoGame
  mode?: FrameMode
  /** The player has left; `closed` ends when the provider has settled everything. */
  onClose: (closed: Promise<unknown>) => void
  /** Goes on in the same game with the person's own money. */
  onSwitchReal?: (game: CasinoGame, closed: Promise<unknown>) => void
  /** The rules have to be accepted first. */
  onNeedConsent?: () => void
}

/** One game of the provider: a page of theirs over the whole window, from its launch until the player leaves. */
export function GameFrame({ game, mode = "real", onClose, onSwitchReal, onNeedConsent }: Props) {
  const toast = useToast()
  const app = useAppStore()
  const frame = useRef<HTMLIFrameElement>(null)
  const [session, setSession] = useState<GameSession>()
  const [error, setError] = useState("")
  const [isBooting, setBooting] = useState(true)
  const [isSlow, setSlow] = useState(false)
  const [isBare, setBare] = useState(false)
  // The latest win the game has announced but not yet settled. It is a ref because nothing drawn
  // depends on it; only `leave` reads it.
  const pending = useRef<PendingWin>({ winMinor: 0, decimals: 2, demo: false })
  /** Left, or handed over: nothing that comes later changes anything. */
  const over = useRef(false)
  // Kept beside the `session` state so that `close` can read and clear it at once, also during
  // unmounting, without waiting for a render.
  const sessionId = useRef<number>(undefined)
  const onBonus = mode === "bonus"
  useFrameGuard()

  // In the other modes the loader gives null without a request, and there is no polling.
  const { data: bonusState, reload: reloadBonus } = useLoad(
    async (signal) => (onBonus ? await api<CasinoBonusState>("/api/casino/bonus", { signal }) : null),
    [onBonus],
    { every: onBonus ? BONUS_MS : undefined },
  )
  useEffect(() => {
    if (!onBonus) return
    // Reloads as soon as the store reports a change of the bonus, without waiting for the next
    // poll. The returned function ends the subscription when the effect is cleaned up.
    return app.getState().on("vlm:updated", ({ reason }) => void (reason === "casino_bonus" && reloadBonus()))
  }, [app, onBonus, reloadBonus])
  const bonus = bonusState?.bonus
  // Waits for a loaded state, or the panel would cover the game before the first answer. A state
  // whose bonus is null counts as ended.
  const isBonusOver = onBonus && Boolean(bonusState) && bonus?.status !== "active"

  // Both refs change before the first await, so a second call finds no id and sends nothing. The
  // result is false without a session, as when the player leaves before the launch is answered;
  // the launch handler then does the closing.
  const close = async () => {
    over.current = true
    const id = sessionId.current
    sessionId.current = undefined
    return id !== undefined && (await closeGame(id))
  }
  const leave = () => {
    if (over.current) return
    // Empty when there is no win to tell, and then the toast is skipped even after a confirmed
    // close.
    const won = pendingText(pending.current, mode)
    const closed = close().then((isClosed) => {
      // Without the provider's answer the win may not be on the balance yet.
      if (isClosed && won) toast(`Раунд досчитан: выигрыш ${won} уже на балансе`, "ok")
    })
    // Called at once, without waiting for the provider. The parent may unmount the frame right
    // away: `over` is already set, so the cleanup doesn't close again.
    onClose(closed)
  }
  const switchToReal = () => {
    // Without `onSwitchReal` the optional call doesn't evaluate its arguments either, so `close()`
    // isn't run and the game goes on.
    if (!over.current) onSwitchReal?.(game, close())
  }

  // An effect event, so the listener below can be registered once and still see the current mode
  // and callbacks.
  const hear = useEffectEvent((message: GameFrameMessage) => {
    if (over.current) return
    switch (message.type) {
      case "vellomirk:exit":
        return leave()
      case "vellomirk:chrome":
        // A game that draws its own exit can have the header removed, and can bring it back with a
        // false `exit`.
        return setBare(Boolean(message.exit))
      case "vellomirk:pending": {
        const { winMinor, decimals, demo } = message
        // The values come from another page, so an unreadable win becomes 0. Each message replaces
        // the one before, so a later 0 takes back an announced win.
        pending.current = { winMinor: Number(winMinor) || 0, decimals, demo: Boolean(demo) }
        return
      }
      case "vellomirk:topup":
        // On a bonus there is nothing to top up: the state is loaded afresh, and if the bonus is
        // used up the panel appears. A demo game ignores the request altogether.
        if (onBonus) return void reloadBonus()
        if (mode === "demo") return
        leave()
        // Comes after `leave()`, so the top-up isn't opened over a running game. The sum arrives
        // in hundredths: 250 becomes 2.5, and a negative or unreadable one becomes 0.
        needVlm(null, { need: Math.max(0, Number(message.needMinor) || 0) / 100 })
    }
  })
  useEffect(() => {
    const onMessage = ({ source, data }: MessageEvent) => {
      // Only the iframe's own window is heard. The check for an empty `source` matters because
      // `contentWindow` can be null as well, and two nulls would match.
      if (source && source === frame.current?.contentWindow && data) hear(data)
    }
    window.addEventListener("message", onMessage)
    return () => window.removeEventListener("message", onMessage)
  }, [])

  // Handles a failed launch only. If the player has already left, the refusal is dropped without a
  // message.
  const refused = useEffectEvent(({ code, message }: ApiError) => {
    if (over.current) return
    if (code === "CONSENT_REQUIRED" && onNeedConsent) {
      // There is no session to close here; setting `over` keeps the cleanup and any late event
      // from acting while the rules are being accepted. Without `onNeedConsent` the refusal is
      // shown like any other error.
      over.current = true
      return onNeedConsent()
    }
    setError(message)
    toast(message, "error")
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another game or mode is another frame
  useEffect(() => {
    // Runs once per mount, so to open another game or mode the parent has to mount a new frame,
    // for instance under another key.
    launchGame(game, mode).then((next) => {
      // Left before it began: nobody else would close it.
      if (over.current) return void closeGame(next.session_id)
      sessionId.current = next.session_id
      setSession(next)
    }, refused)
    // For a frame that is removed without `leave`. If the launch is still on its way, `close` sets
    // `over`, and the handler above closes the session when it arrives.
    return () => {
      if (!over.current) void close()
    }
  }, [])

  useEffect(() => {
    if (!session || !isBooting) return
    // The third argument is passed on to `setSlow`, so the state becomes true. The timer is
    // cleared once the iframe has loaded.
    const timer = setTimeout(setSlow, SLOW_MS, true)
    return () => clearTimeout(timer)
  }, [session, isBooting])

  const { orientation } = game
  const isWide = orientation === "landscape" || orientation === "any"
  useEffect(() => {
    // Games with another orientation, or none, leave the screen lock alone; for the wide ones the
    // cleanup returns to portrait.
    if (!isWide) return
    void lockOrientation(orientation)
    return () => void lockOrientation("portrait")
  }, [isWide, orientation])

  return (
    <Layer>
      <Modal className={`webapp ${css.room}`} label={game.title} level={LEVELS.webapp} onClose={leave}>
        {!(isBare && session) && (
          <header className={isWide ? `${css.header} ${css.wide}` : css.header}>
            <IconBtn name="back" title="Выйти из игры" wayBack onClick={leave} />
            <span>
              {game.title}
              {mode === "demo" && " · демо"}
              {onBonus && ` · ${bonusText(bonus)}`}
            </span>
            {onBonus && !isBonusOver && onSwitchReal && (
              <button type="button" className="btn sm" onClick={switchToReal}>
                На основной
              </button>
            )}
          </header>
        )}
        {!session && (
          <div className={css.state}>
            {error ? (
              <>
                <p role="alert">{error}</p>
                <button type="button" className="btn" onClick={leave}>
                  Назад
                </button>
              </>
            ) : (
              <Spinner size={30} />
            )}
          </div>
        )}
        {session && isBooting && (
          <div className={css.loading} role="status">
            <Spinner size={16} />
            {isSlow
              ? "Игра ещё загружается — при первом запуске это 5–7 МБ, на мобильном интернете до минуты. Дальше откроется быстро."
              : "Загружаем игру…"}
          </div>
        )}
        {session && (
          <iframe
            ref={frame}
            src={session.launch_url}
            title={game.title}
            allow="autoplay; fullscreen"
            // It may play, but not lead the person to another page that looks like ours.
            sandbox="allow-scripts allow-same-origin allow-forms"
            referrerPolicy="no-referrer-when-downgrade"
            onLoad={() => setBooting(false)}
          />
        )}
        {isBonusOver && (
          <div className={css.over}>
            <div className="card floating" role="dialog" aria-label="Бонус закончился">
              <h2>Бонус закончился</h2>
              <p>
                {bonus?.status === "ready"
                  ? "Бонус отыгран — остаток переводится на основной баланс."
                  : "Бонусный баланс закончился. Можно продолжить в этой же игре на основном балансе — ваш основной баланс не тронут."}
              </p>
              {onSwitchReal && (
                <button type="button" className="btn primary" onClick={switchToReal}>
                  Продолжить на основном
                </button>
              )}
              <button type="button" className="btn ghost" onClick={leave}>
                Выйти
              </button>
            </div>
          </div>
        )}
      </Modal>
    </Layer>
  )
}

function bonusText(bonus: CasinoBonus | null | undefined): string {
  // Also covers the time before the bonus is loaded, so the header has a text from the start.
  if (bonus?.status !== "active") return "на бонус"
  const { spins_left, spins_total, spin_value, balance } = bonus
  // Written as a negation so that a missing count is treated like 0. With 3 of 10 spins left the
  // text counts the spins; with none it shows just the balance.
  if (!(spins_left > 0)) return `Бонус ${fmtVlm(balance)}`
  // During free spins the balance is what they have won so far, and a zero is left out.
  const won = Number(balance) > 0 ? ` · выиграно ${fmtVlm(balance)}` : ""
  return `Фриспины ${spins_left} из ${spins_total} · по ${fmtVlm(spin_value)}${won}`
}
