/*
 * Draws a game as a tile, and a list of games as a grid of such tiles. A card joins the game's own
 * fields with what the casino context knows about it and with the person's stored favourites. A
 * click goes to the context's `play`, so the card itself doesn't know how a game is opened. A game
 * marked `soon` stays in sight but can be neither played nor made a favourite.
 */
import type { CasinoGame } from "@contract/casino.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon } from "@/core/ui/kit.ts"
import { useCasino } from "../context.tsx"
import { toggleFavourite, useGameLists } from "../game-lists.ts"
import { gameTagLine, isNewGame, MINI_GAME_COVERS } from "../games.ts"
import rows from "./catalog.module.css"
import css from "./game-card.module.css"

interface Props {
  game: CasinoGame
  showProvider?: boolean
}

/**
 * The heart button stands beside the link and not inside it, so pressing it doesn't start the
 * game.
 */
export function GameCard({ game, showProvider = false }: Props) {
  const { hotIds, markerOf, play } = useCasino()
  const [favourites] = useGameLists()
  const { id, title, hero, soon = false } = game
  const isFavourite = favourites.includes(id)
  // One badge at most, and a new game that is also hot shows "New". The lower-cased text doubles
  // as the class name, so another badge needs a class to match.
  const badge = isNewGame(game) ? "New" : hotIds.has(id) ? "Hit" : null
  // The context may come without `markerOf`; then, as with null, no chip is drawn.
  const marker = markerOf?.(game)
  // A cover listed for a mini game wins over the one that the game brings, and only the listed one
  // goes through `mediaUrl`.
  const own = MINI_GAME_COVERS.get(id)
  const art = own ? mediaUrl(own) : game.cover
  return (
    <article className={cls(css.card, soon && css.soon)}>
      <a
        href={soon ? undefined : `#/play/${id}`}
        aria-disabled={soon || undefined}
        onClick={(event) => {
          // Keeps the browser from following the address, so that a click has a single effect, the
          // call of `play`.
          event.preventDefault()
          // A link without an address still receives clicks, so the missing `href` alone wouldn't
          // stop a game that is yet to come.
          if (!soon) play(game)
        }}
      >
        <span className={css.art} style={art ? { backgroundImage: `url(${JSON.stringify(art)})` } : undefined}>
          {hero && <img src={hero} alt="" loading="lazy" draggable={false} />}
          {!soon && (
            <span className={css.play} aria-hidden="true">
              <Icon name="play" size={20} />
              Играть
            </span>
          )}
        </span>
        <span className={css.tags}>
          {soon && (
            <span className="chip">
              <Icon name="lock" size={12} /> Скоро
            </span>
          )}
          {!soon && badge && <span className={cls("chip", css[badge.toLowerCase()])}>{badge}</span>}
          {marker && <span className="chip amber">{marker}</span>}
          {showProvider && !soon && <span className={cls("chip", css.provider)}>Vellomirk</span>}
        </span>
        <span className={css.name}>
          <b>{title}</b>
          <small>{gameTagLine(game)}</small>
        </span>
      </a>
      {!soon && (
        <button
          type="button"
          className={css.heart}
          aria-label={isFavourite ? "Убрать из избранного" : "В избранное"}
          aria-pressed={isFavourite}
          onClick={() => toggleFavourite(id)}
        >
          <Icon name="heart" size={18} />
        </button>
      )}
    </article>
  )
}

export function GameGrid({ games, showProvider }: { games: CasinoGame[]; showProvider?: boolean }) {
  // Only part of a long list is drawn at first, with `more` standing after it. `place` can carry
  // how many games were drawn when the player was last here.
  const [shown, more] = useLongList(games, false, useCasino().place)
  return (
    <div className={rows.grid}>
      {shown.map((game) => (
        <GameCard key={game.id} game={game} showProvider={showProvider} />
      ))}
      {more}
    </div>
  )
}
