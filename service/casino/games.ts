/*
 * Holds the list of games and answers what the rest of the casino asks of it: whether an id can be
 * played, whether a game is a slot, and what the page is to show. The list is fixed in code, so a
 * new game is a new entry, and a slot also needs a picture in the covers folder. gamesFor builds
 * the public list, with addresses from coverOf, and covers serves the pictures of the slots.
 */
import { readFile } from "node:fs/promises"
import { join } from "node:path"
import type { CasinoGame } from "../../contract/casino.ts"
import { notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

interface Game extends CasinoGame {
  id: string
  /** Its page draws the way out itself. */
  bare?: boolean
  /** Its page takes so many milliseconds to load. */
  slow?: number
}

/**
 * more is spread last, so an entry can override the defaults, as golden-tiger does with a min_bet
 * of 1.
 */
const slot = (id: string, title: string, tagline: string, plays_7d: number, more?: Partial<Game>): Game => ({
  id,
  title,
  tagline,
  plays_7d,
  category: "slot",
  min_bet: 0.2,
  ...more,
})
const table = (id: string, title: string, tagline: string, plays_7d: number, more?: Partial<Game>): Game => ({
  id,
  title,
  tagline,
  plays_7d,
  category: "table",
  min_bet: 0.1,
  ...more,
})

/**
 * The feed walks the 12 games not marked soon in steps of 5. As 5 and 12 share no factor, it
 * reaches each of them; with 15 it would reach just 3.
 */
export const GAMES: Game[] = [
  slot("emerald-dragon", "Изумрудный дракон", "Сокровища хранителя", 912, { layout: "5×3 · 20 линий" }),
  slot("book-of-sands", "Книга песков", "Тайны пустыни", 640, { layout: "5×3 · 10 линий" }),
  slot("fruit-party", "Фруктовый праздник", "Сочная классика", 0, { badge: "New" }),
  slot("pirate-bay", "Бухта пиратов", "На весь экран", 305, { orientation: "landscape", bare: true }),
  slot("wolf-moon", "Волчья луна", "Долго собирается на охоту", 118, { slow: 10_000 }),
  slot("golden-tiger", "Золотой тигр", "Для крупных ставок", 477, { min_bet: 1 }),
  slot("candy-sky", "Сладкое небо", "Каскады и множители", 87, { badge: "New" }),
  slot("volcano-gems", "Самоцветы вулкана", "Скоро извержение", 0, { soon: true }),
  table("crash", "Crash", "Заберите до взрыва", 803),
  table("dice", "Dice", "Больше или меньше", 251),
  table("penalty", "Пенальти", "Пять ударов", 96),
  table("dream-wheel", "Колесо мечты", "Фортуна крутится", 144),
  table("baccarat", "Баккара", "Игрок или банкир", 61, { min_bet: 0.5 }),
  table("casino-holdem", "Казино-холдем", "Против дилера", 0, { soon: true }),
]

export const isSlot = ({ category }: CasinoGame) => category === "slot"

/**
 * Takes whatever a request holds. A game marked soon is listed but answered like an unknown one.
 */
export function gameOf(id: unknown): Game {
  const game = GAMES.find((known) => known.id === id)
  if (!game || game.soon) throw notFound("Такой игры нет")
  return game
}

/** Those of the tables lie on the site. */
export const coverOf = (id: string) =>
  isSlot(GAMES.find((game) => game.id === id)!) ? `/api/casino/covers/${id}` : `/casino/mini/${id}.webp`

/**
 * bare and slow are left out of what the site is told.
 */
export const gamesFor = (origin: string): CasinoGame[] =>
  GAMES.map(({ bare, slow, ...game }) => ({ ...game, cover: origin + coverOf(game.id) }))

export function covers({ http }: Service) {
  // The pattern has no dots or slashes, so an id cannot lead out of the covers folder.
  http.open.get("/api/casino/covers/:id{[a-z-]+}", async ({ params }) => {
    // Any failure to read counts as no picture and ends in a 404.
    const picture = await readFile(join(import.meta.dirname, "covers", `${params.id}.webp`)).catch(() => null)
    if (!picture) throw notFound()
    // Browsers may keep a picture for 86400 seconds, a day, so a replaced one can show late.
    return new Response(Uint8Array.from(picture), {
      headers: { "Content-Type": "image/webp", "Cache-Control": "public, max-age=86400" },
    })
  })
}
