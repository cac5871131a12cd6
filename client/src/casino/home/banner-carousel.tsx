/*
 * Shows the casino's banners as a carousel that moves on by itself, and turns a promotion's step
 * into a link or a button. casinoBanners decides which banners there are; BannerCarousel holds the
 * position, the pause and the early-loading flag, and tells each BannerSlide whether it is active.
 * Arrows, dots, swipes and the timer all end in setStored, and each new index starts a fresh wait.
 */
import { type CSSProperties, useEffect, useRef, useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { IconBtn } from "@/core/ui/kit.ts"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { CasinoLink, useCasino } from "../context.tsx"
import { bannerPicture, JackpotPool } from "../rating/rating.tsx"
import css from "./banners.module.css"
import { type CasinoBanner, casinoBanners, glueNumbers, type PromoStep } from "./offers.ts"

/**
 * Sets both the timer and the animation in the current dot, which must run equally long.
 */
const BANNER_AUTOPLAY_MS = 7000
const BANNER_MULTIPLIER_TAGS = ["×5 000", "×12 500", "×30 000", "×10 000", "×25 000"]
const EARLY_MS = 3000
const SWIPE = 40

// Computed rather than random: the sparks look scattered, and keep their places when the banner is drawn again.
const SPARKS = Array.from({ length: 14 }, (_, at) => ({
  left: `${(at * 37 + 11) % 97}%`,
  top: `${(at * 53 + 7) % 91}%`,
  animationDelay: `${(at * 0.43) % 3}s`,
}))

/**
 * An href makes a link. Otherwise "register" opens the registration and anything else the cashier,
 * so a third kind of "to" would need its own branch here.
 */
export function PromoAction({ action, className }: { action: PromoStep; className?: string }) {
  const { auth, cashier } = useCasino()
  if (action.href !== undefined) {
    return (
      <CasinoLink href={action.href} className={className}>
        {action.label}
      </CasinoLink>
    )
  }
  return (
    <button
      type="button"
      className={className}
      onClick={() => (action.to === "register" ? auth("register") : cashier())}
    >
      {action.label}
    </button>
  )
}

interface SlideProps {
  banner: CasinoBanner
  active: boolean
  /** The page has only just opened: pictures of the other slides wait. */
  early?: boolean
}

/**
 * All slides stay in the page; the inactive ones are inert, so their buttons can't be focused. The
 * jackpot pool is mounted in the active slide alone. A guest gets guestAction where the banner has
 * one, otherwise the common action.
 */
export function BannerSlide({ banner, active, early = false }: SlideProps) {
  const { user } = useCasino()
  const { kicker, title, text, picture, accent, overlay, stamp, action, guestAction } = banner
  return (
    <article
      className={cls(css.slide, active && css.active)}
      style={{
        ...toneStyle(accent),
        backgroundImage: active || !early ? `url(${bannerPicture(picture)})` : undefined,
      }}
      inert={!active}
      aria-hidden={!active}
    >
      {overlay === "trophy" && <span className={css.glow} />}
      {SPARKS.map((spot) => (
        <i key={spot.left + spot.top} className={css.spark} style={spot as CSSProperties} />
      ))}
      {overlay === "multipliers" && (
        <span className={css.multipliers} aria-hidden="true">
          {BANNER_MULTIPLIER_TAGS.map((tag, at) => (
            <b key={tag} className={cls(at === 2 && css.best)}>
              {tag}
            </b>
          ))}
        </span>
      )}
      {overlay === "jackpot" && active && <JackpotPool className={css.pool} />}
      {overlay === "freespins" && (
        <span className={css.stamp} aria-hidden="true">
          <b>{stamp}</b>
          фриспинов
        </span>
      )}
      <div className={css.caption}>
        <small>{kicker}</small>
        <h2>{glueNumbers(title)}</h2>
        <p>{glueNumbers(text)}</p>
        <PromoAction action={(!user && guestAction) || action} className="btn amber sm" />
      </div>
    </article>
  )
}

export function BannerCarousel() {
  const banners = casinoBanners(useCasino())
  const count = banners.length
  const [stored, setStored] = useState(0)
  const [isPaused, setPaused] = useState(false)
  const touchX = useRef<number>(undefined)
  // The number of banners can change with the player's data. The remainder keeps the position
  // valid: 3 stored with 2 banners left shows index 1. The tournaments banner is unconditional, so
  // count is never 0.
  const index = stored % count
  // Adding count keeps a step back from 0 from going negative: with 4 banners, (-1 + 4) % 4 is 3.
  const moveTo = (next: number) => setStored((next + count) % count)

  // For the first seconds only the first picture is loaded: the games below it need the line, too.
  const [isEarly, setEarly] = useState(true)
  // The third argument is handed to setEarly when the time is up.
  useEffect(() => {
    const timer = setTimeout(setEarly, EARLY_MS, false)
    return () => clearTimeout(timer)
  }, [])

  // One timeout per slide rather than an interval: a move by hand, a pause or a change in count
  // cancels it, and the next wait is again the full seven seconds.
  useEffect(() => {
    if (isPaused || count < 2) return
    const timer = setTimeout(() => setStored((index + 1) % count), BANNER_AUTOPLAY_MS)
    return () => clearTimeout(timer)
  }, [index, isPaused, count])

  return (
    <section
      className={css.carousel}
      aria-roledescription="карусель"
      aria-label="Акции"
      onPointerEnter={({ pointerType }) => pointerType === "mouse" && setPaused(true)}
      onPointerLeave={() => setPaused(false)}
      onTouchStart={({ touches }) => {
        touchX.current = touches[0]?.clientX
      }}
      onTouchEnd={({ changedTouches }) => {
        // Without a recorded start the difference is NaN, the comparison below fails and nothing
        // moves. From 200 to 140 gives -60, a swipe to the left, which shows the next banner.
        const moved = (changedTouches[0]?.clientX ?? 0) - (touchX.current ?? Number.NaN)
        touchX.current = undefined
        if (Math.abs(moved) > SWIPE) moveTo(index + (moved < 0 ? 1 : -1))
      }}
    >
      <div className={css.slides}>
        {banners.map((banner, at) => (
          <BannerSlide key={banner.id} banner={banner} active={at === index} early={isEarly} />
        ))}
      </div>
      <IconBtn name="back" title="Предыдущий баннер" className={css.before} onClick={() => moveTo(index - 1)} />
      <IconBtn name="chevron" title="Следующий баннер" className={css.after} onClick={() => moveTo(index + 1)} />
      <div className={css.dots}>
        {banners.map(({ id }, at) => (
          <button
            key={id}
            type="button"
            aria-label={`Баннер ${at + 1}`}
            aria-current={at === index || undefined}
            onClick={() => moveTo(at)}
          >
            <span>
              {at === index && !isPaused && count > 1 && <i style={{ animationDuration: `${BANNER_AUTOPLAY_MS}ms` }} />}
            </span>
          </button>
        ))}
      </div>
    </section>
  )
}
