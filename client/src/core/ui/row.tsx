import { createContext, type HTMLAttributes, type KeyboardEvent, type ReactNode, useContext, useId } from "react"
import { cls } from "./cls.ts"
import { Icon, type IconName } from "./icon.tsx"
import css from "./row.module.css"

export interface RowProps extends Omit<HTMLAttributes<HTMLDivElement>, "title"> {
  icon?: IconName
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

/** What tells the state of a button belongs where the button is. */
function splitAria(rest: object): [aria: object, others: object] {
  const entries = Object.entries(rest)
  const isAria = ([name]: [string, unknown]) => name.startsWith("aria-")
  return [Object.fromEntries(entries.filter(isAria)), Object.fromEntries(entries.filter((entry) => !isAria(entry)))]
}

export function Row({ icon, left, title, sub, right, onClick, danger, children, className, ...rest }: RowProps) {
  const id = useId()
  const titleId = `${id}t`
  const [aria, others] = onClick ? splitAria(rest) : [{}, rest]
  // The button is the text alone: VoiceOver can't reach the buttons on the right within another one.
  const button = onClick && {
    id,
    role: "button",
    tabIndex: 0,
    onKeyDown: pressByKey,
    "aria-labelledby": right === undefined ? undefined : `${id} ${id}r`,
    ...aria,
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a press beside the text counts too
    // biome-ignore lint/a11y/useKeyWithClickEvents: the text takes the keys
    <div
      className={cls("row", css.row, onClick && css.tap, danger && css.danger, className)}
      onClick={onClick}
      {...others}
    >
      {icon && (
        <span className={cls("sign", css.icon)}>
          <Icon name={icon} size={20} />
        </span>
      )}
      {left && <span className={css.left}>{left}</span>}
      <div className={css.text} {...button}>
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
          <div id={`${id}r`} className={css.right}>
            {right}
          </div>
        </RowTitle>
      )}
    </div>
  )
}
