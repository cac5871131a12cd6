import styles from "./shell-skeleton.module.css"

const ROWS = Array.from({ length: 9 }, (_, i) => [40 + ((17 * i) % 35), 55 + ((23 * i) % 35)])

/** The chat list's outline, until the chats are there. */
export function ShellSkeleton() {
  return (
    <div className={styles.skeleton} aria-busy="true" role="status" aria-label="Загрузка">
      <div className={styles.list}>
        <div className={styles.top} />
        {ROWS.map(([name, text]) => (
          <div key={`${name}/${text}`} className={styles.row}>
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
