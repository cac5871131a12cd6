import type { ReactNode } from "react"
import { cls } from "@/core/ui/cls.ts"
import row from "./chat-row.module.css"
import css from "./entry-row.module.css"

interface Props {
  /** In the place of a face. */
  mark: ReactNode
  title: string
  sub: string
  right?: ReactNode
  pulsing?: boolean
  onClick: () => void
}

/** A way to somewhere else, in line with the chats. */
export function EntryRow({ mark, title, sub, right, pulsing, onClick }: Props) {
  return (
    <div className={row.row}>
      <button
        type="button"
        className={row.face}
        onClick={onClick}
        // The system's menu of a long press has nothing to offer here.
        onContextMenu={(event) => event.preventDefault()}
      >
        <span className={cls(css.mark, pulsing && css.pulsing)}>{mark}</span>
        <span className={row.text}>
          <span className={row.line}>
            <span className={row.name}>{title}</span>
          </span>
          <span className={row.line}>
            <span className={row.preview}>{sub}</span>
          </span>
        </span>
        {right}
      </button>
    </div>
  )
}
