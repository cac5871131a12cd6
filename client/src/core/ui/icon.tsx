import type { ButtonHTMLAttributes, CSSProperties } from "react"
import { cls } from "./cls.ts"
import css from "./icon.module.css"
import { ICON_PATHS, type IconName } from "./icon-paths.ts"

export interface IconProps {
  /** A name that the table lacks leaves the square empty. */
  name: IconName | (string & {})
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
      <path d={Object.hasOwn(ICON_PATHS, name) ? ICON_PATHS[name as IconName] : ""} />
    </svg>
  )
}

export interface IconBtnProps extends Omit<ButtonHTMLAttributes<HTMLButtonElement>, "name"> {
  name: IconProps["name"]
  /** Icon size, px. */
  size?: number
  danger?: boolean
}

export function IconBtn({ name, onClick, title, className, size = 22, disabled, danger, ...rest }: IconBtnProps) {
  return (
    <button
      type="button"
      className={cls(css.button, danger && css.danger, "icon-btn", className)}
      onClick={onClick}
      title={title}
      aria-label={title}
      disabled={disabled}
      {...rest}
    >
      <Icon name={name} size={size} />
    </button>
  )
}

export function Chevron() {
  return <Icon name="back" size={16} className={css.chevron} />
}
