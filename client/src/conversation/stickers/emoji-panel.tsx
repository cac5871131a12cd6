import {
  type CSSProperties,
  type MouseEvent,
  memo,
  startTransition,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react"
import { EMOJI_CATEGORIES, noteRecentEmoji, readRecentEmoji } from "./emoji.ts"
import css from "./emoji-panel.module.css"
import { StickerPanel } from "./sticker-panel.tsx"

interface Props {
  onEmoji: (emoji: string) => void
  /** Without it there are no stickers. */
  onSticker?: (id: string) => void
}

export function EmojiPanel({ onEmoji, onSticker }: Props) {
  const [tab, setTab] = useState<"emoji" | "stickers">("emoji")
  const tabOf = (name: typeof tab, label: string) => (
    <button type="button" role="tab" aria-selected={tab === name} onClick={() => setTab(name)}>
      {label}
    </button>
  )
  return (
    <div className={css.panel}>
      {/* Drawn below, but first for the keyboard: behind hundreds of emoji nobody would reach them. */}
      {onSticker && (
        <div className={css.tabs} role="tablist">
          {tabOf("emoji", "Эмодзи")}
          {tabOf("stickers", "Стикеры")}
        </div>
      )}
      {onSticker && tab === "stickers" ? (
        <div className={css.body}>
          <StickerPanel onPick={onSticker} />
        </div>
      ) : (
        <EmojiList onEmoji={onEmoji} />
      )}
    </div>
  )
}

/** At least as many as are seen at first: rows of 44 px cells across the window. */
const firstCount = () => 7 * Math.ceil(innerWidth / 44)

function EmojiList({ onEmoji }: Pick<Props, "onEmoji">) {
  // As it was when the panel opened: picks would else move what lies under the finger.
  const [recent] = useState(readRecentEmoji)
  const [count, setCount] = useState(firstCount)
  const current = useRef(onEmoji)
  current.current = onEmoji
  // The same function for hundreds of buttons: nothing is drawn anew while somebody types.
  const pick = useCallback((event: MouseEvent<HTMLButtonElement>) => {
    const emoji = event.currentTarget.textContent
    noteRecentEmoji(emoji)
    current.current(emoji)
  }, [])
  useEffect(() => {
    // A slow phone shows the panel first, and has the rest ready a moment later.
    const timer = setTimeout(() => startTransition(() => setCount(Number.POSITIVE_INFINITY)), 60)
    return () => clearTimeout(timer)
  }, [])

  let left = count
  return (
    <div className={css.body}>
      {recent.length > 0 && <Category name="Недавние" emoji={recent} count={recent.length} onPick={pick} />}
      {EMOJI_CATEGORIES.map(({ name, emoji }) => {
        const shown = Math.min(emoji.length, left)
        left -= shown
        return shown > 0 && <Category key={name} name={name} emoji={emoji} count={shown} onPick={pick} />
      })}
    </div>
  )
}

interface CategoryProps {
  name: string
  emoji: string[]
  /** So many of them are there yet. */
  count: number
  onPick: (event: MouseEvent<HTMLButtonElement>) => void
}

const Category = memo(function Category({ name, emoji, count, onPick }: CategoryProps) {
  return (
    <section className={css.category} style={{ "--count": emoji.length } as CSSProperties}>
      <h3>{name}</h3>
      <div className={css.emoji}>
        {emoji.slice(0, count).map((sign) => (
          <button key={sign} type="button" onClick={onPick}>
            {sign}
          </button>
        ))}
      </div>
    </section>
  )
})
