/*
 * Sorts, names and colours the casino's games for the pages that list them. Part of it works on
 * catalogue games: which are slots, new, popular or match a search. The rest is fixed tables for
 * in-house games, tones, categories and filters, with title and glyph lookups that fall back to
 * something printable for an unknown key.
 */
import type { CasinoGame } from "@contract/casino.ts"
import { STATUS_LEVELS } from "./status/levels.ts"

/**
 * A game without a category counts as a slot.
 */
export const isSlot = ({ category }: Pick<CasinoGame, "category">) => (category || "slot") === "slot"
export const isNewGame = ({ badge }: CasinoGame) => badge === "New"
export const gameTagLine = (game: CasinoGame) => game.layout || game.tagline || (isSlot(game) ? "Слот" : "Стол")

/** What was played in the last week, the most played first. */
export const popularGames = (games: CasinoGame[]) =>
  games.filter(({ plays_7d = 0 }) => plays_7d > 0).sort((a, b) => b.plays_7d! - a.plays_7d!)

/**
 * At most four slots get the mark; one with no plays in the week gets none, even if places are
 * left.
 */
const HITS = 4
/** The games that carry the mark "Hit". */
export const hotIdsOf = (games: CasinoGame[]): ReadonlySet<string> =>
  new Set(
    popularGames(games.filter(isSlot))
      .slice(0, HITS)
      .map(({ id }) => id),
  )

/** In-house games, as the feed and the history name them; those of the catalogue are "rgs:" and their id there. */
export const MINI_GAMES: Record<string, { title: string; glyph: string } | undefined> = {
  dice: { title: "Dice", glyph: "🎲" },
  crash: { title: "Crash", glyph: "🚀" },
  mines: { title: "Mines", glyph: "💣" },
  plinko: { title: "Plinko", glyph: "🔻" },
  roulette: { title: "Рулетка", glyph: "🎯" },
  coinflip: { title: "Coinflip PvP", glyph: "🪙" },
  jackpot: { title: "Джекпот", glyph: "🏆" },
}

/**
 * The own-property check keeps a key such as "constructor" from finding something inherited.
 */
const miniGame = (key: string) => (Object.hasOwn(MINI_GAMES, key) ? MINI_GAMES[key] : undefined)

/**
 * Tried in order: the in-house title, the catalogue title under "rgs:" plus its id, then the key
 * without that prefix, so an unknown "rgs:abc" reads "abc".
 */
export const gameTitleOf = (key: string, providerGames: CasinoGame[] = []) =>
  miniGame(key)?.title ?? providerGames.find(({ id }) => `rgs:${id}` === key)?.title ?? key.replace(/^rgs:/, "")
export const gameGlyphOf = (key: string) => miniGame(key)?.glyph ?? "🎰"

/** Art of our own, which takes the place of the catalogue's. */
export const MINI_GAME_COVERS: ReadonlyMap<string, string> = new Map(
  ["crash", "dice", "penalty", "dream-wheel", "baccarat", "casino-holdem"].map((id) => [id, `/casino/mini/${id}.webp`]),
)

/**
 * Picked by position, with the fourth level skipped: reordering STATUS_LEVELS recolours the
 * casino, and fewer than six levels would leave a tone undefined despite the "!".
 */
const [green, teal, bronze, , blue, violet] = STATUS_LEVELS.map(({ color }) => color)
/** The casino's colours are those of its levels. */
export const TONES = { green: green!, teal: teal!, bronze: bronze!, blue: blue!, violet: violet! }

export const CASINO_CATEGORIES = [
  { id: "slots", label: "Слоты", href: "#/slots", icon: "slots", tone: TONES.green },
  { id: "live", label: "Live-игры", href: "#/live", icon: "video", tone: TONES.violet },
  { id: "crash", label: "Crash", href: "#/crash", icon: "rocket", tone: TONES.blue },
  { id: "tournaments", label: "Турниры", href: "#/tournaments", icon: "trophy", tone: TONES.bronze },
] as const

export const GAME_FILTERS = [
  { id: "all", label: "Все", icon: "grid" },
  { id: "hit", label: "Hit", icon: "flame" },
  { id: "new", label: "New", icon: "sparkles" },
  { id: "fav", label: "Избранное", icon: "heart" },
  { id: "recent", label: "Недавние", icon: "history" },
] as const
export type GameFilter = (typeof GAME_FILTERS)[number]["id"]

export const isGameFilter = (id: string): id is GameFilter => GAME_FILTERS.some((filter) => filter.id === id)

/**
 * A blank query returns the very array it was given. Otherwise the query must occur as one piece
 * in title, tagline and layout joined by spaces, so a match may run from one field into the next.
 */
export function searchGames(games: CasinoGame[], query: string): CasinoGame[] {
  const wanted = query.trim().toLowerCase()
  if (!wanted) return games
  return games.filter(({ title, tagline, layout }) =>
    [title, tagline ?? "", layout ?? ""].join(" ").toLowerCase().includes(wanted),
  )
}
