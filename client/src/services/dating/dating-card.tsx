/*
 * Draws one dating profile as a card: a photo with badges and the name over it, then the details
 * and buttons, and a menu to report or block. `DatingCard` itself keeps only the photo's position
 * and whether the menu is open; the rest comes from the profile and the callbacks, and an action
 * without a callback is not offered. A blurred card hides the name line, the menu button and the
 * details, and a card below another shows just its photo.
 */
import type { DatingProfile } from "@contract/dating.ts"
import { type ReactNode, useState } from "react"
import { cls } from "@/core/ui/cls.ts"
import { IconBtn, Row, Sheet } from "@/core/ui/kit.ts"
import css from "./card.module.css"
import { DatingPhoto } from "./dating-photo.tsx"
import { cityText, DATING_GOALS, DATING_HABITS, DATING_KIDS, lastActiveText, nameWithAge } from "./labels.ts"

interface Props {
  card: DatingProfile
  onGift?: () => void
  onReport?: () => void
  onBlock?: () => void
  onIntro?: () => void
  /**
   * Turns the write-first button off even when `onIntro` is given; the button needs both.
   */
  showIntro?: boolean
  children?: ReactNode
  /** In the deck it fills its place and scrolls by itself; below another, only its photo is there. */
  place?: "top" | "below"
}

/** Give it the person's id as its key: each begins with their first photo. */
export function DatingCard({ card, onGift, onReport, onBlock, onIntro, showIntro = true, children, place }: Props) {
  const [at, setAt] = useState(0)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const { photos, display_name, goal } = card
  // A missing flag counts as not blurred.
  const blurred = card.blurred === true
  const isBelow = place === "below"
  // The remainder keeps the position valid if the list gets shorter: position 4 of 3 photos shows
  // the one at index 1. With no photos, 0 % 0 is NaN, so `photo` is undefined and the "нет фото"
  // text is drawn.
  const photo = photos[at % photos.length]
  // The length is added so that a step back from the first photo wraps to the last: (0 - 1 + 3) %
  // 3 = 2, where the bare remainder would be -1. The buttons that call it exist only when there
  // are at least two photos.
  const turn = (by: number) => setAt((at + by + photos.length) % photos.length)
  // Parts that are missing stay in the array as falsy values and are filtered out before the join,
  // so no separator is left hanging.
  const line = [cityText(card), goal && DATING_GOALS[goal], lastActiveText(card.last_active_at)]
  // Wraps a menu action into a click handler that closes the menu first, so it does not stay open
  // over what the action brings up.
  const choose = (action: () => void) => () => {
    setMenuOpen(false)
    action()
  }

  return (
    <article className={cls(css.card, place && css.whole)}>
      <div className={css.photo}>
        {photo ? <DatingPhoto id={photo} blur={blurred} /> : <span className={css.none}>нет фото</span>}
        {photos.length > 1 && !isBelow && (
          <>
            <button type="button" className={css.turn} aria-label="Предыдущее фото" onClick={() => turn(-1)} />
            <button type="button" className={css.turn} aria-label="Следующее фото" onClick={() => turn(1)} />
            <span className={css.dots} aria-hidden="true">
              {photos.map((id) => (
                <i key={id} className={cls(id === photo && css.lit)} />
              ))}
            </span>
          </>
        )}
        {!isBelow && <Badges card={card} photo={photo} />}
        {!blurred && !isBelow && (
          <div className={css.names}>
            <div>
              <h3>{nameWithAge(display_name, card.age)}</h3>
              <p>{line.filter(Boolean).join(" · ")}</p>
            </div>
            {(onReport || onBlock) && (
              <IconBtn name="more" title="Ещё" className={css.more} onClick={() => setMenuOpen(true)} />
            )}
          </div>
        )}
      </div>
      {!blurred && !isBelow && (
        <About card={card}>
          {(onGift || (showIntro && onIntro)) && (
            <div className={css.buttons}>
              {onGift && (
                <button type="button" className="btn ghost sm" onClick={onGift}>
                  🎁 Подарок
                </button>
              )}
              {showIntro && onIntro && (
                <button type="button" className="btn ghost sm" onClick={onIntro}>
                  ✉️ Написать первым
                </button>
              )}
            </div>
          )}
          {children}
        </About>
      )}
      <Sheet open={isMenuOpen} title={display_name} onClose={() => setMenuOpen(false)}>
        <div className="list">
          {onReport && <Row icon="warn" title="Пожаловаться" onClick={choose(onReport)} />}
          {onBlock && <Row icon="ban" title="Заблокировать" danger onClick={choose(onBlock)} />}
        </div>
      </Sheet>
    </article>
  )
}

/**
 * `photo` is the one on screen now. When the verified photo is known and is another one, "главное"
 * is added, so the mark is not read as being about the photo in view.
 */
function Badges({ card, photo }: { card: DatingProfile; photo: string | undefined }) {
  const { verified, verified_photo, premium, online, liked_you } = card
  return (
    <div className={css.badges}>
      {verified && (
        <span title="Человек показал лицо в камеру — фото подтверждено">
          ✓ Фото подтверждено{verified_photo && verified_photo !== photo && " · главное"}
        </span>
      )}
      {premium && <span>⭐ Premium</span>}
      {online && <span>онлайн</span>}
      {liked_you && (
        <span className={css.liked}>{liked_you === "super" ? "⭐ суперлайк вам" : "♥ лайкнул(а) вас"}</span>
      )}
    </div>
  )
}

/**
 * Each part is drawn only if it has something to show; absent interests and gifts count as empty
 * lists. The card's buttons and its caller's children come last.
 */
function About({ card, children }: { card: DatingProfile; children: ReactNode }) {
  const { super_message, about, interests = [], height, kids, smoke, alcohol, gifts = [] } = card
  // Unset values are filtered out. The emoji in front keeps the texts distinct, which matters
  // because they serve as React keys: smoking and alcohol may well share the same word.
  const facts = [
    height && `📏 ${height} см`,
    kids && `👶 ${DATING_KIDS[kids][0]}`,
    smoke && `🚬 ${DATING_HABITS[smoke][0]}`,
    alcohol && `🍷 ${DATING_HABITS[alcohol][0]}`,
  ].filter(Boolean)
  // Interests pass through a Set because their text is the key, and a repeated one would give two
  // items the same key.
  return (
    <div className={css.body}>
      {super_message && <p className={css.said}>⭐ «{super_message}»</p>}
      {about && <p>{about}</p>}
      {interests.length > 0 && (
        <ul className={css.chips}>
          {[...new Set(interests)].map((interest) => (
            <li key={interest} className="chip green">
              {interest}
            </li>
          ))}
        </ul>
      )}
      {facts.length > 0 && (
        <ul className={css.facts}>
          {facts.map((fact) => (
            <li key={fact}>{fact}</li>
          ))}
        </ul>
      )}
      {gifts.length > 0 && (
        <p className={css.gifts}>
          {gifts.map(({ id, emoji, title }) => (
            <span key={id} title={title}>
              {emoji}
            </span>
          ))}
        </p>
      )}
      {children}
    </div>
  )
}
