import type { ReactNode } from "react"
import { cls } from "@/core/ui/cls.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import css from "./deal-line.module.css"
import row from "./list-row.module.css"

interface Props {
  /** Name of an icon, or a word. */
  mark: { icon: IconName } | string
  title: ReactNode
  /** At the end of the title's line. */
  right?: ReactNode
  /** Somebody waits: the time stands out. */
  isNew?: boolean
  sub: ReactNode
  /** Chips below. */
  children?: ReactNode
  onOpen?: () => void
}

/** A deal, or what leads to several, as a line of a list. */
export function DealLine({ mark, title, right, isNew, sub, children, onOpen }: Props) {
  return (
    <button type="button" className={row.row} onClick={onOpen}>
      {typeof mark === "string" ? (
        <span className={css.mark}>{mark}</span>
      ) : (
        <span className={cls(css.mark, css.way)}>
          <Icon name={mark.icon} size={20} />
        </span>
      )}
      <span className={css.text}>
        <span className={css.line}>
          <b>{title}</b>
          <span className={cls(css.right, isNew && css.fresh)}>{right}</span>
        </span>
        <span className={css.sub}>{sub}</span>
        {children && <span className={css.marks}>{children}</span>}
      </span>
    </button>
  )
}
