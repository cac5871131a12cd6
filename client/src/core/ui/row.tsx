import { createContext, type HTMLAttributes, type KeyboardEvent, type ReactNode, useContext, useId } from "react"
import { cls } from "./cls.ts"
import { Icon, type IconProps } from "./icon.tsx"
import css from "./row.module.css"

export interface RowProps extends Omit<HTMLAttributes<HTMLDivElement>, "title"> {
  icon?: IconProps["name"]
  /** A face in the icon's place. */
  left?: ReactNode
  title?: ReactNode
  sub?: ReactNode
  right?: ReactNode
  danger?: boolean
}

const RowTitle = createContext<string | undefined>(undefined)

/** The id of the surrounding row's title, which names a control that has no text of its own. */
export const useRowTitle = () => useContext(RowTitle)

function pressByKey(event: KeyboardEvent<HTMLElement>) {
  if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return
  event.preventDefault()
  event.currentTarget.click()
}

export function Row({ icon, left, title, sub, right, onClick, danger, children, className, ...rest }: RowProps) {
  const titleId = useId()
  const tap = onClick && { role: "button", tabIndex: 0, onKeyDown: pressByKey, onClick }
  return (
    <div className={cls("row", css.row, onClick && css.tap, danger && css.danger, className)} {...tap} {...rest}>
      {icon && (
        <span className={css.icon}>
          <Icon name={icon} size={20} />
        </span>
      )}
      {left && <span className={css.left}>{left}</span>}
      <div className={css.text}>
        {title !== undefined && (
          <div id={titleId} className={css.title}>
            {title}
          </div>
        )}
        {sub && <div className={css.sub}>{sub}</div>}
        {children}
      </div>
      {right !== undefined && (
        <RowTitle value={titleId}>
          <div className={css.right}>{right}</div>
        </RowTitle>
      )}
    </div>
  )
}
