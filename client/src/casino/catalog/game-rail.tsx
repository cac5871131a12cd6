/*
 * Shows a list of games as one row that scrolls sideways, under a heading with two arrows. The
 * arrows don't change which games are drawn: they scroll the row's element, reached through a ref,
 * by a share of its visible width. `useLongList` decides how many cards are drawn.
 */
import type { CasinoGame } from "@contract/casino.ts"
import { useRef } from "react"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import type { IconName } from "@/core/ui/icon.tsx"
import { IconBtn } from "@/core/ui/kit.ts"
import css from "./catalog.module.css"
import { GameCard } from "./game-card.tsx"
import heads from "./section-head.module.css"
import { SectionHead } from "./section-head.tsx"

/** Of the row's width, so that the last tile stays in sight. */
const STEP = 0.85

/**
 * Without `href` the heading has no link to the full list.
 */
interface Props {
  title: string
  icon: IconName
  href?: string
  games: CasinoGame[]
}

/** One line of tiles; nothing when there are none. */
export function GameRail({ title, icon, href, games }: Props) {
  const row = useRef<HTMLDivElement>(null)
  const [shown, more] = useLongList(games)
  // `side` is -1 for back and 1 for forward. In a row 800 pixels wide one press moves it by 680.
  const scroll = (side: number) => {
    const { clientWidth = 0 } = row.current ?? {}
    row.current?.scrollBy({ left: side * STEP * clientWidth, behavior: "smooth" })
  }
  // Stands after the hooks on purpose: React needs them to run in the same order on every render,
  // also when the list turns from empty to filled.
  if (games.length === 0) return null
  return (
    <section>
      <SectionHead title={title} icon={icon} href={href}>
        <span className={heads.arrows}>
          <IconBtn name="back" size={18} title="Назад" onClick={() => scroll(-1)} />
          <IconBtn name="chevron" size={18} title="Вперёд" onClick={() => scroll(1)} />
        </span>
      </SectionHead>
      <div ref={row} className={css.rail}>
        {shown.map((game) => (
          <GameCard key={game.id} game={game} />
        ))}
        {more}
      </div>
    </section>
  )
}
