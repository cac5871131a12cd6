import type { ReactNode, Ref } from "react"
import css from "./served.module.css"

interface Props {
  title: string
  text: string
  /** Label of the button; none without one. */
  button?: string
  onGo?: () => void
  children?: ReactNode
  ref?: Ref<HTMLElement>
}

/** An advertisement at the end of a channel's feed. */
export function AdBubble({ title, text, button, onGo, children, ref }: Props) {
  return (
    <article ref={ref} className={css.bubble}>
      <header>
        <span className="chip">Реклама</span> <b>{title}</b>
      </header>
      <p>{text}</p>
      {button && (
        // Without a way to go it is only looked at.
        <button type="button" inert={!onGo} onClick={onGo}>
          {button}
        </button>
      )}
      {children}
    </article>
  )
}
