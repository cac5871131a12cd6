/*
 * Runs a game in which tilting the phone rolls a ball into a hole, and passes the native result
 * with its challenge to onDone. Each run of the effect fetches a challenge, starts the native
 * check with it and moves the ball one tick per sample, while draw glides between the last two
 * positions. A win goes through sink, anything else through fail. The flags closed, over and
 * started are shared by these steps and settle who still has to stop or cancel the native check.
 */
import type { HumanChallenge, RegisterRequest } from "@contract/auth.ts"
import { useEffect, useEffectEvent, useRef, useState } from "react"
import { isIOS } from "@/core/base/platform.ts"
import { cancelHumanCheck, finishHumanCheck, startHumanCheck } from "@/core/native/native.ts"
import { api } from "@/core/net/api.ts"
import { Icon } from "@/core/ui/kit.ts"
import { BALL_PHYSICS, type Ball, ballInHole, stepBall } from "./ball.ts"
import css from "./human-check.module.css"

export type HumanProof = NonNullable<RegisterRequest["human"]>

const OTHER_PHONE = "Зарегистрируйтесь с другого телефона, а потом входите здесь по логину и паролю"
/**
 * Keyed by the error's code; explain shows the raw message for a code that is not here.
 */
const HUMAN_CHECK_ERRORS: Record<string, string> = {
  NO_ATTESTATION: `Этот телефон не может подтвердить, что вы человек: он взломан, с изменённой прошивкой или без защищённого чипа. ${OTHER_PHONE}`,
  UNSUPPORTED: `Для регистрации нужен ${isIOS ? "iPhone с iOS 14" : "Android 7"} или новее. ${OTHER_PHONE}`,
  NO_SENSOR: `В этом телефоне нет датчика наклона. ${OTHER_PHONE}`,
}
const PHASES = {
  loading: "Проверяем телефон…",
  play: "Держите телефон в руке, наклоняйте его и закатите шарик в лунку",
  done: "Готово!",
  error: "",
}
/**
 * 0.02 s is 20 ms, the time draw takes to glide from one position to the next.
 */
const TICK_MS = BALL_PHYSICS.dt * 1000
/**
 * At 20 ms a tick this is about 30 seconds of play.
 */
const LAST_TICK = 1499

const explain = (error: unknown, what: string) => {
  const { code, message } = error as { code?: string; message?: string }
  return HUMAN_CHECK_ERRORS[code ?? ""] ?? `${what}: ${message ?? ""}`
}

/**
 * Some web views lack vibrate. A buzz is only decoration, so neither that nor an exception may
 * stop the game.
 */
const vibrate = (ms: number) => {
  try {
    navigator.vibrate?.(ms)
  } catch {}
}

const { r } = BALL_PHYSICS
/**
 * Exact equality works because stepBall puts a ball that hits a wall at precisely r or 1 - r.
 */
const onWall = (at: number) => at === r || at === 1 - r

interface Props {
  onDone: (proof: HumanProof) => void
  onCancel: () => void
}

/** The phone's proof that a person holds it: tilting it rolls a ball into a hole. */
export function HumanCheckSheet({ onDone, onCancel }: Props) {
  const [phase, setPhase] = useState<keyof typeof PHASES>("loading")
  const [error, setError] = useState("")
  const [target, setTarget] = useState<HumanChallenge["target"] | null>(null)
  const [run, setRun] = useState(0)
  const field = useRef<HTMLDivElement>(null)
  // Keeps the effect from depending on onDone: a parent that passes a new function on each render
  // would otherwise restart the game.
  const finish = useEffectEvent(onDone)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another run is another game
  useEffect(() => {
    // closed means the effect was cleaned up and no state may be set; over means the game is
    // decided and later samples are ignored; started means the native check may be running.
    let closed = false
    let over = false
    let started = false
    let frame = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    let stopTicks = () => {}
    let before: Ball
    let ball: Ball
    let tickAt = 0
    let buzzedAt = 0
    const roll = { x: 0, y: 0 }
    const tilt = { x: 0, y: 0 }

    const fail = (text: string) => {
      // Set even when closed, so that samples still on their way are ignored.
      over = true
      stopTicks()
      if (closed) return
      setError(text)
      setPhase("error")
    }

    const sink = async (challenge: string) => {
      vibrate(35)
      setPhase("done")
      try {
        const result = await finishHumanCheck()
        // The pause lets the "done" text be seen. If the sheet was closed during the await,
        // cleanup had no timer to clear yet, so the next line does it.
        timer = setTimeout(() => finish({ ...result, challenge }), 450)
        if (closed) clearTimeout(timer)
      } catch (problem) {
        fail(explain(problem, "Не удалось подписать результат"))
      }
    }

    const draw = () => {
      // Requested before the check below, so the loop survives a frame in which the field is not
      // there.
      frame = requestAnimationFrame(draw)
      const board = field.current
      if (!board || !ball) return
      const width = board.clientWidth
      // Capped at 1, so a late sample leaves the ball waiting instead of overshooting. From 0.50
      // to 0.52 on a 300 px field, 5 ms after the tick gives 0.25, thus 0.505 and 151.5 px.
      const part = Math.min((performance.now() - tickAt) / TICK_MS, 1)
      const style = board.style
      style.setProperty("--x", `${(before.x + (ball.x - before.x) * part) * width}px`)
      style.setProperty("--y", `${(before.y + (ball.y - before.y) * part) * width}px`)
      style.setProperty("--ball", `${2 * r * width}px`)
      style.setProperty("--roll-x", `${(roll.x * width * 2) / Math.PI}px`)
      style.setProperty("--roll-y", `${(roll.y * width * 2) / Math.PI}px`)
      style.setProperty("--shadow-x", String(0.3 - tilt.x * 0.03))
      style.setProperty("--shadow-y", String(0.4 + tilt.y * 0.03))
      style.transform = `rotateX(${(-tilt.y * 0.7).toFixed(2)}deg) rotateY(${(-tilt.x * 0.7).toFixed(2)}deg)`
    }

    const play = async () => {
      const game = await api<HumanChallenge>("/api/auth/human", { method: "POST", auth: false })
      // Nothing native has started yet, so there is nothing to cancel.
      if (closed) return
      before = ball = { ...game.start, vx: 0, vy: 0 }
      tickAt = performance.now()
      setTarget(game.target)
      // Set before the await: a sheet closed while the check is starting must still cancel it. A
      // failed start takes it back.
      started = true
      const stop = await startHumanCheck(game.challenge, ({ ax, ay, i }) => {
        if (over || closed) return
        const next = stepBall(ball, ax, ay)
        before = ball
        ball = next
        tickAt = performance.now()
        roll.x += next.x - before.x
        roll.y += next.y - before.y
        // Moves a fifth of the way per sample, so a steady 5 gives 1, then 1.8. This only smooths
        // the board and the shadow; the ball gets the raw values.
        tilt.x += (ax - tilt.x) * 0.2
        tilt.y += (ay - tilt.y) * 0.2
        // Uses the speed before the tick, because the bounce has already reversed and reduced the
        // new one. A ball resting against a wall is too slow to buzz, and buzzes keep more than 90
        // ms apart.
        const hit = (onWall(next.x) && Math.abs(before.vx) > 0.25) || (onWall(next.y) && Math.abs(before.vy) > 0.25)
        if (hit && tickAt - buzzedAt > 90) {
          buzzedAt = tickAt
          vibrate(8)
        }
        if (ballInHole(next, game.target)) {
          over = true
          // Lets draw glide the ball from where it dropped to the middle of the hole.
          before = next
          ball = { ...game.target, vx: 0, vy: 0 }
          void sink(game.challenge)
        } else if (i >= LAST_TICK) {
          // Cancelled here because fail sets over, after which cleanup no longer cancels.
          void cancelHumanCheck()
          fail("Время вышло — попробуйте ещё раз")
        }
      }).catch((problem) => {
        started = false
        throw new Error(explain(problem, "Не удалось начать проверку"))
      })
      // The game may have ended, or the sheet closed, before stop was known; whoever ended it
      // called the empty stopTicks, so the samples are stopped now. A closed sheet cancels again,
      // as its first cancel may have come before the start was complete. Returning early keeps
      // "play" from replacing the result.
      stopTicks = stop
      if (closed || over) stop()
      if (closed && !over) void cancelHumanCheck()
      if (closed || over) return
      setPhase("play")
      draw()
    }

    setPhase("loading")
    setError("")
    setTarget(null)
    play().catch((problem: Error) => fail(problem.message))
    // A decided game is not cancelled: sink may still be waiting for its result.
    return () => {
      closed = true
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      stopTicks()
      if (started && !over) void cancelHumanCheck()
    }
  }, [run])

  return (
    <section className={css.check}>
      <h2>Подтвердите, что вы человек</h2>
      {PHASES[phase] && <p aria-live="polite">{PHASES[phase]}</p>}
      <div className={css.frame} hidden={phase === "error"}>
        <div ref={field} className={css.field} data-won={phase === "done" || undefined}>
          {target && (
            <>
              <i
                className={css.hole}
                style={{
                  left: `${target.x * 100}%`,
                  top: `${target.y * 100}%`,
                  width: `${BALL_PHYSICS.hole * 200}%`,
                }}
              />
              <i className={css.shadow} />
              <i className={css.ball} />
            </>
          )}
        </div>
      </div>
      {phase === "error" && (
        <>
          <p className="error" role="alert">
            {error}
          </p>
          <button type="button" className="btn primary block" onClick={() => setRun(run + 1)}>
            <Icon name="refresh" size={18} /> Попробовать ещё раз
          </button>
        </>
      )}
      <button type="button" className="btn ghost block" onClick={onCancel}>
        Отмена
      </button>
      <small>
        Камера, микрофон и номер телефона не нужны. Телефон только подтверждает, что он настоящий, и передаёт наклон за
        эти несколько секунд.
      </small>
    </section>
  )
}
