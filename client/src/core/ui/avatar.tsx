/*
 * Draws a person at a given size: their picture or, while there is none that loads, a lock for a
 * saved one, a lizard for a bot and initials for anybody else. An address that fails to load is
 * kept in state until the callback given to `useRetry` clears it, and meanwhile the fallback
 * shows. The seal and the online dot are added to whichever was drawn, and their sizes follow from
 * the one `size`.
 */
import { type CSSProperties, useCallback, useState } from "react"
import { mediaUrl } from "../net/mirrors.ts"
import css from "./avatar.module.css"
import { cls } from "./cls.ts"
import { Icon } from "./icon.tsx"
import { type Face, initialsOf, isOfficial, nameHue, shownName } from "./person.ts"
import { SmallPicture } from "./small-picture.tsx"
import { useRetry } from "./use-retry.ts"

export interface AvatarProps {
  user?: Face | null
  /** px */
  size?: number
  /** The dot for being online or not; left out, there is none. */
  online?: boolean | null
  className?: string
}

export function Avatar({ user, size = 44, online, className }: AvatarProps) {
  const [failed, setFailed] = useState<string | null>(null)
  useRetry(
    failed,
    useCallback(() => setFailed(null), []),
  )
  const name = shownName(user)
  const url = mediaUrl(user?.avatar)
  // `failed` holds the address and not a mere flag: once the person has a new picture, `url`
  // differs from it and is tried at once.
  const picture = url && url !== failed
  const saved = Boolean(user?.saved)
  const official = isOfficial(user)

  // Parts of a pixel are cut off differently in width and height: the dot would be no circle.
  const dot = Math.round(size * 0.26)
  const style: CSSProperties = { width: size, height: size, fontSize: size * 0.38 }
  if (!picture && !saved) {
    const hue = nameHue(name)
    style.background = `linear-gradient(135deg, hsl(${hue} 45% 28%), hsl(${hue} 55% 18%))`
  }
  return (
    <span className={cls("avatar", css.avatar, saved && "saved", official && "official", className)} style={style}>
      {picture ? (
        <SmallPicture src={url} alt="" onError={() => setFailed(url)} />
      ) : saved ? (
        <span className={css.saved}>
          <Icon name="lock" size={size * 0.46} />
        </span>
      ) : (
        <span aria-hidden="true">{user?.is_bot ? "🦎" : initialsOf(name)}</span>
      )}
      {official && <Seal size={Math.max(14, size * 0.36)} />}
      {online !== undefined && <i className={cls(css.dot, online && css.online)} style={{ width: dot, height: dot }} />}
    </span>
  )
}

function Seal({ size }: { size: number }) {
  return (
    <svg
      className={css.seal}
      width={size}
      height={size}
      viewBox="0 0 36 36"
      role="img"
      aria-label="Официальный аккаунт"
    >
      <title>Официальный аккаунт</title>
      <path className={css.sealRim} d={SEAL} />
      <path className={css.sealLine} d="M11 18.5l5 5 9.5-11" />
      <path className={css.sealStroke} d="M13 28.5h10" />
    </svg>
  )
}

/** A disc with twelve soft teeth. */
const SEAL = Array.from({ length: 72 }, (_, index) => {
  const angle = (index / 72) * 2 * Math.PI
  // Six points draw each tooth. The radius swings from 14.1 to 17.1 around the centre (18, 18),
  // which keeps the rim within the 36 by 36 view box; index 0 gives "M18.0 0.9", the top.
  const radius = 15.6 + 1.5 * Math.cos(12 * angle)
  return `${index ? "L" : "M"}${(18 + radius * Math.sin(angle)).toFixed(1)} ${(18 - radius * Math.cos(angle)).toFixed(1)}`
}).join("")
