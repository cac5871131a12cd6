/*
 * Shows a modal of slides that turn by swipe, by the dots or by the main button. All of them
 * change one index, and the counter, hue, track position and buttons are derived from it. During a
 * drag the offset goes to the track as a CSS variable, and the release either turns one slide or
 * lets the track fall back. Only the skip button and the main button on the last slide call
 * onDone.
 */
import { type CSSProperties, type PointerEvent, useEffect, useRef, useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { trackDrag } from "@/core/ui/gestures.ts"
import { Icon, Layer, Modal } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import css from "./onboarding-tour.module.css"

/**
 * The icon is also the React key of a slide and of its dot, so two slides can't share one. The
 * counter and the last index follow the length of this list.
 */
const TOUR_SLIDES = [
  {
    icon: "eyeOff",
    hue: 150,
    title: "Приватно",
    text: "Без номера телефона и почты — для входа нужны только имя и пароль.",
  },
  {
    icon: "lock",
    hue: 190,
    title: "Безопасно",
    text: "Переписки, фото и звонки шифруются прямо на телефоне: их видите только вы и собеседник — даже наш сервер их не читает. Код-пароль и вход по отпечатку — в настройках.",
  },
  {
    icon: "video",
    hue: 250,
    title: "Звонки и видео",
    text: "Голосовые и видеозвонки, групповые — до 8 человек. Прямо во время звонка можно позвать ещё людей.",
  },
  {
    icon: "live",
    hue: 320,
    title: "Каналы и эфиры",
    text: "Читайте каналы, ведите свой и выходите в прямой эфир — зрители смотрят прямо в мессенджере.",
  },
  {
    icon: "exchange",
    hue: 40,
    title: "Зарабатывайте на P2P",
    text: "Продавайте USDT за рубли со своим процентом — мы комиссию не берём. Приглашайте трейдеров — получайте процент с их продаж.",
  },
] as const

const LAST = TOUR_SLIDES.length - 1
const SWIPE_PX = 50

/**
 * CSSProperties doesn't accept custom properties, hence the cast; the parameter type still demands
 * names that begin with two dashes.
 */
const style = (properties: Record<`--${string}`, string | number>) => properties as CSSProperties

/** What the app is, told once to everybody new. */
export function OnboardingTour({ onDone }: { onDone: () => void }) {
  // Stays within 0 and LAST: turn clamps it and a dot sets the position of an existing slide. The
  // non-null lookup of the hue relies on that.
  const [index, setIndex] = useState(0)
  /** How far a finger has moved the slides, px. */
  const [pulled, setPulled] = useState<number | null>(null)
  // What trackDrag returned for the latest press. It starts as an empty function, so unmounting
  // before any press is fine.
  const dropDrag = useRef(() => {})
  const turn = (by: number) => setIndex((now) => Math.min(LAST, Math.max(0, now + by)))
  // The ref is read at unmount, not at mount, so the cleanup reaches the latest drag and not the
  // initial empty function.
  useEffect(() => () => dropDrag.current(), [])

  const onPointerDown = (press: PointerEvent) => {
    dropDrag.current = trackDrag(press, {
      // A mostly vertical move gives 0, not null: the slides stay put, but the track still counts
      // as held.
      onMove: ({ dx, dy }) => setPulled(Math.abs(dx) < Math.abs(dy) ? 0 : dx),
      onEnd({ dx, dy }, how) {
        setPulled(null)
        // An end other than "up" turns nothing. With dx -50 and dy 0 the tour goes one slide on;
        // with dx -60 and dy 80 it stays.
        if (how === "up" && Math.abs(dx) >= SWIPE_PX && Math.abs(dx) >= Math.abs(dy)) turn(dx < 0 ? 1 : -1)
      },
    })
  }

  // A close request from the modal goes one slide back instead of ending the tour, and on the
  // first slide the clamp makes it do nothing.
  return (
    <Layer>
      <Modal
        className={cls("tour", css.tour)}
        style={style({ "--hue": TOUR_SLIDES[index]!.hue })}
        label="Знакомство с приложением"
        level={LEVELS.tour}
        onClose={() => turn(-1)}
      >
        <div className={css.top}>
          <span>
            {index + 1} из {TOUR_SLIDES.length}
          </span>
          {index < LAST && (
            <button type="button" className="btn ghost sm" onClick={onDone}>
              Пропустить
            </button>
          )}
        </div>
        <div className={css.window} onPointerDown={onPointerDown}>
          <div
            className={cls(css.track, pulled !== null && css.held)}
            style={style({ "--index": index, "--pulled": `${pulled ?? 0}px` })}
          >
            {TOUR_SLIDES.map(({ icon, hue, title, text }, at) => (
              <section key={icon} className={css.slide} style={style({ "--hue": hue })} aria-hidden={at !== index}>
                <span className={css.badge}>
                  <Icon name={icon} size={58} stroke={1.8} />
                </span>
                <h2>{title}</h2>
                <p>{text}</p>
              </section>
            ))}
          </div>
        </div>
        <div className={css.dots}>
          {TOUR_SLIDES.map(({ icon }, at) => (
            <button
              key={icon}
              type="button"
              aria-label={`Экран ${at + 1}`}
              aria-current={at === index}
              onClick={() => setIndex(at)}
            />
          ))}
        </div>
        <button type="button" className="btn primary block" onClick={index < LAST ? () => turn(1) : onDone}>
          {index < LAST ? "Дальше" : "Начать"}
        </button>
      </Modal>
    </Layer>
  )
}
