/*
 * Builds the casino's pages of slots, of crash and mini games, and of live games to come, under a
 * shared row of category tabs. The first two divide the one list of games from `useCasino` by
 * `isSlot`, so a game belongs to exactly one of them. For slots the filter chooses a list first
 * and the search query then narrows it. The live page shows fixed tiles and reads no games.
 */
import type { CasinoGame } from "@contract/casino.ts"
import type { CSSProperties } from "react"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import { CasinoLink, useCasino } from "../context.tsx"
import { useGameLists } from "../game-lists.ts"
import {
  CASINO_CATEGORIES,
  GAME_FILTERS,
  type GameFilter,
  isNewGame,
  isSlot,
  popularGames,
  searchGames,
  TONES,
} from "../games.ts"
import css from "./catalog.module.css"
import { GameGrid } from "./game-card.tsx"
import { GameSearch } from "./game-search.tsx"
import { SectionHead } from "./section-head.tsx"

/**
 * Hands the colour to the stylesheet as a custom property. The cast is needed because React's type
 * for styles doesn't know such names.
 */
export const toneStyle = (tone: string) => ({ "--tone": tone }) as CSSProperties

/** `active`: "" marks none. */
export const CategoryTabs = ({ active }: { active: string }) => (
  <nav className={css.categories} aria-label="Разделы">
    {CASINO_CATEGORIES.map(({ id, label, href, icon, tone }) => (
      <CasinoLink key={id} href={href} style={toneStyle(tone)} aria-current={id === active ? "page" : undefined}>
        <Icon name={icon} size={22} />
        {label}
      </CasinoLink>
    ))}
  </nav>
)

/** Games by their ids, in that order; what the catalogue lacks is left out. */
export const pickGames = (games: CasinoGame[], ids: string[]) =>
  ids.flatMap((wanted) => games.find(({ id }) => id === wanted) ?? [])

/**
 * Used only while the query is blank; with a query the page says that nothing was found and offers
 * to reset the search.
 */
function emptyText(filter: GameFilter): string {
  if (filter === "fav") return "Нажмите на сердечко на карточке слота — он появится здесь."
  if (filter === "hit") return "Популярные появятся, когда в слоты поиграют на этой неделе."
  return "Здесь появятся слоты, которые вы запускали."
}

export function SlotsPage({ filter = "all" }: { filter?: GameFilter }) {
  // The query lives in the context because `GameSearch` writes it there; this page reads it and
  // clears it from the empty state.
  const { games, query, setQuery, top, bottom } = useCasino()
  const [favourites, recent] = useGameLists()
  // Everything below starts from slots alone, so a mini game among the favourites or the recent
  // ones doesn't turn up on this page.
  const slots = games.filter(isSlot)
  // Functions rather than ready lists, so that only the chosen one is worked out on a render. The
  // `Record` type makes the compiler ask for an entry as soon as a new filter is added.
  const lists: Record<GameFilter, () => CasinoGame[]> = {
    all: () => slots,
    hit: () => popularGames(slots),
    new: () => slots.filter(isNewGame),
    fav: () => pickGames(slots, favourites),
    recent: () => pickGames(slots, recent),
  }
  // The search looks only inside the chosen list: with "fav" open, a word is sought among the
  // favourites and not among all slots.
  const shown = searchGames(lists[filter](), query)
  return (
    <>
      {top}
      <CategoryTabs active="slots" />
      <div className={css.toolbar}>
        <nav className={css.filters} aria-label="Подборки">
          {GAME_FILTERS.map(({ id, label, icon }) => (
            <CasinoLink
              key={id}
              href={id === "all" ? "#/slots" : `#/slots/${id}`}
              aria-current={id === filter ? "page" : undefined}
            >
              <Icon name={icon} size={16} />
              {label}
            </CasinoLink>
          ))}
        </nav>
        <GameSearch className={css.search} />
      </div>
      {shown.length > 0 && <GameGrid games={shown} showProvider />}
      {shown.length === 0 && (
        <div className={css.empty}>
          <Icon name={query.trim() ? "search" : "slots"} size={36} stroke={1.5} />
          <p>{query.trim() ? "Ничего не нашлось. Попробуйте другое название." : emptyText(filter)}</p>
          {query.trim() && (
            <button type="button" className="btn sm" onClick={() => setQuery("")}>
              Сбросить поиск
            </button>
          )}
        </div>
      )}
      {bottom}
    </>
  )
}

/**
 * Carries the only `h1` of the pages that use it, and gives its section the tone that the
 * stylesheet can pick up.
 */
const Intro = ({ icon, tone, title, text }: { icon: IconName; tone: string; title: string; text: string }) => (
  <section className={css.intro} style={toneStyle(tone)}>
    <Icon name={icon} size={30} />
    <div>
      <h1>{title}</h1>
      <p>{text}</p>
    </div>
  </section>
)

/**
 * Takes whatever `isSlot` turns down, so a new kind of game appears here without a change. The
 * search query isn't applied.
 */
export function CrashPage() {
  const { games, top, bottom } = useCasino()
  return (
    <>
      {top}
      <CategoryTabs active="crash" />
      <Intro
        icon="rocket"
        tone={TONES.blue}
        title="Crash и мини-игры"
        text="Быстрые раунды за секунды: ракета, кости, пенальти, колесо фортуны, баккара, казино-холдем, блэкджек и монетка."
      />
      <GameGrid games={games.filter((game) => !isSlot(game))} />
      {bottom}
    </>
  )
}

/**
 * `as const` keeps the icon names as literals, which the `name` of `Icon` needs, and gives
 * `SoonTiles` its type. The titles are used as keys and must differ.
 */
const LIVE_SOON = [
  { title: "Рулетка", text: "Европейская и с множителями", icon: "target", tone: TONES.green },
  { title: "Блэкджек", text: "Столы с живыми дилерами", icon: "cards", tone: TONES.blue },
  { title: "Сик-бо", text: "Три кубика и ставки на суммы", icon: "dice", tone: TONES.bronze },
  { title: "Шоу-лотереи", text: "Розыгрыши с ведущими", icon: "ticket", tone: TONES.violet },
] as const

/**
 * The type of `items` is that of `LIVE_SOON` itself, a fixed tuple of literal values; to show any
 * other list, the type has to be widened first.
 */
export const SoonTiles = ({ items }: { items: typeof LIVE_SOON }) => (
  <ul className={css.tiles}>
    {items.map(({ title, text, icon, tone }) => (
      <li key={title} style={toneStyle(tone)}>
        <Icon name={icon} size={28} />
        <b>{title}</b>
        <p>{text}</p>
        <span className="chip">
          <Icon name="lock" size={12} /> Скоро
        </span>
      </li>
    ))}
  </ul>
)

/**
 * The mention of other games in the text is plain wording, not read from the catalogue, so it has
 * to be kept in step by hand.
 */
export const LivePage = () => (
  <>
    <CategoryTabs active="live" />
    <Intro
      icon="video"
      tone={TONES.violet}
      title="Live-казино"
      text="Игры с живыми дилерами появятся здесь позже. Баккара, казино-холдем, блэкджек и другие настольные игры уже ждут вас в разделе «Crash и мини-игры»."
    />
    <section>
      <SectionHead title="Скоро" icon="clock" />
      <SoonTiles items={LIVE_SOON} />
    </section>
  </>
)
