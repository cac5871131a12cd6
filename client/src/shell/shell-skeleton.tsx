/*
 * Draws a still outline of the chat list, with a loading label for screen readers.
 */
import css from "./shell-skeleton.module.css"

/**
 * Widths in percent, the same on every render. For i = 2 the name gets 40 + 34 = 74 and the text
 * 55 + 11 = 66. The nine pairs differ, so they can serve as keys.
 */
const ROWS = Array.from({ length: 9 }, (_, i) => [40 + ((17 * i) % 35), 55 + ((23 * i) % 35)])

/** The chat list's outline, until the chats are there. */
export function ShellSkeleton() {
  return (
    <div className={css.skeleton} aria-busy="true" role="status" aria-label="Загрузка">
      <div className={css.list}>
        <div className={css.top} />
        {ROWS.map(([name, text]) => (
          <div key={`${name}/${text}`} className={css.row}>
            <i />
            <div>
              <b style={{ width: `${name}%` }} />
              <b style={{ width: `${text}%` }} />
            </div>
          </div>
        ))}
      </div>
    </div>
  )
}
