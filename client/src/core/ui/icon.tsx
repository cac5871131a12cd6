/*
 * Draws icons as SVG outlines from one shared map of names to path data. The map starts with the
 * built-in set, and a second set is imported the first time an icon's name isn't found. The map
 * lives outside React, so filling it redraws nothing: an icon that was missing its outline waits
 * for the import and then redraws itself. The button and the chevron below are thin wrappers that
 * go through the same lookup.
 */
import { type ButtonHTMLAttributes, type CSSProperties, useEffect, useState } from "react"
import { cls } from "./cls.ts"
import css from "./icon.module.css"
import { ICON_PATHS } from "./icon-paths.ts"
import type { MORE_ICON_PATHS } from "./more-icon-paths.ts"

export type IconName = keyof typeof ICON_PATHS | keyof typeof MORE_ICON_PATHS

/**
 * A Map and not a plain object: a name such as "toString" would be found on an object's prototype,
 * while here it counts as unknown.
 */
const paths = new Map<string, string>(Object.entries(ICON_PATHS))

/** All but the few that stand on the screens before the sign-in. */
export async function loadMoreIcons(): Promise<void> {
  const { MORE_ICON_PATHS } = await import("./more-icon-paths.ts")
  for (const [name, path] of Object.entries(MORE_ICON_PATHS)) paths.set(name, path)
}

function LatePath({ name }: { name: string }) {
  // The value is never read; setting it only forces a second draw, which finds the path now in the
  // map. If the import fails, or the name is in neither set, the path stays empty.
  const [, setLoaded] = useState(false)
  useEffect(() => {
    loadMoreIcons().then(
      () => setLoaded(true),
      () => {},
    )
  }, [])
  return <path d={paths.get(name) ?? ""} />
}

/** The service names some, and may know more of them than this client: those leave the square empty. */
export const iconNamed = (name: string) => name as IconName

interface IconProps {
  name: IconName
  size?: number
  stroke?: number
  className?: string
  style?: CSSProperties
}

export function Icon({ name, size = 22, stroke = 2, className, style }: IconProps) {
  return (
    <svg
      className={cls(css.icon, className)}
      style={style}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={stroke}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {paths.has(name) ? <path d={paths.get(name)} /> : <LatePath name={name} />}
    </svg>
  )
}

export interface IconBtnProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "name"> {
  name: IconName
  /** Icon size, px. */
  size?: number
  danger?: boolean
  /** It closes what it stands in, or leads back: see `second-press.ts`. */
  wayBack?: boolean
}

export function IconBtn(props: IconBtnProps) {
  // What isn't named here lands in `rest`, which is spread last on the button and so wins over the
  // attributes written before it, such as `type` or `aria-label`.
  const { name, onClick, title, className, size = 22, disabled, danger, wayBack, ...rest } = props
  return (
    <button
      type="button"
      className={cls(css.button, danger && css.danger, "icon-btn", className)}
      onClick={onClick}
      title={title}
      aria-label={title}
      disabled={disabled}
      data-way-back={wayBack}
      {...rest}
    >
      <Icon name={name} size={size} />
    </button>
  )
}

export function Chevron() {
  return <Icon name="back" size={16} className={css.chevron} />
}
