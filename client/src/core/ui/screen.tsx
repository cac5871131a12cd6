import type { ReactNode } from "react"
import { cls } from "./cls.ts"
import { IconBtn } from "./icon.tsx"
import css from "./screen.module.css"

export interface ScreenProps {
  title?: ReactNode
  subtitle?: ReactNode
  /** After the back button. */
  left?: ReactNode
  /** Actions at the end of the header. */
  right?: ReactNode
  children?: ReactNode
  /** "static": in the normal flow, without the entry animation. */
  className?: string
  /** "pad", "col", "nav" */
  bodyClass?: string
  onBack?: () => void
  footer?: ReactNode
}

export function Screen(props: ScreenProps) {
  const { title, subtitle, left, right, children, className, bodyClass, onBack, footer } = props
  return (
    <section className={cls("screen", css.screen, className)}>
      {(title || left || onBack) && (
        <header className={cls("screen-head", css.head)}>
          {onBack && <IconBtn name="back" title="Назад" wayBack onClick={onBack} />}
          {left}
          {(title || subtitle || !left) && (
            <div className={css.titles}>
              {title && <h1 className={css.title}>{title}</h1>}
              {subtitle && <div className={css.subtitle}>{subtitle}</div>}
            </div>
          )}
          <div className={css.actions}>{right}</div>
        </header>
      )}
      <div className={cls("screen-body", css.body, bodyClass)}>{children}</div>
      {footer}
    </section>
  )
}
