/*
 * Measures how the casino's start grows with the number of games. It takes the service's own
 * lobby, copies its games up to 3,000, and answers the page's request with the one or the other.
 * Main thread time is read once the page is quiet.
 */
import type { CasinoLobby } from "../contract/casino.ts"
import { type Figure, median } from "./figures.ts"
import { type Stage, watchThread } from "./stage.ts"

const MANY = 3000
const TILE = "a[href^='#/play/']"
const STARTS = 5

/** The casino's first page shows every game that its provider has. */
export async function measureGames({ open, world }: Stage): Promise<Figure[]> {
  const path = "/api/casino-public/lobby"
  const lobby: CasinoLobby = await (await fetch(world.service.origin + path)).json()
  const played = lobby.games.filter(({ soon }) => !soon)
  const games = Array.from({ length: MANY }, (_, n) => {
    // Goes round the playable games, of which there must be at least one. With 7 of them, n = 9
    // copies the third; the suffix keeps the ids apart.
    const game = played[n % played.length]!
    return { ...game, id: `${game.id}-${n}` }
  })

  const page = await open()
  await page.addInitScript(`localStorage.setItem("vm_casino_age", "1"); probe.watchFor("${TILE}")`)
  const workDone = await watchThread(page)
  const work = async (answer: CasinoLobby) => {
    // Playwright asks the newest matching route first, so this answer replaces that of the round
    // before.
    await page.route(`**${path}`, (route) => route.fulfill({ json: answer }))
    await page.goto("/casino")
    await page.evaluate((selector) => probe.seen[selector], TILE)
    await page.waitForLoadState("networkidle")
    return workDone()
  }
  const many: number[] = []
  const few: number[] = []
  for (let i = 0; i < STARTS; i++) {
    few.push(await work(lobby))
    many.push(await work({ ...lobby, games }))
  }
  await page.context().close()
  return [
    {
      what: `open the casino with ${MANY.toLocaleString("en")} games: all that the main thread does`,
      value: median(many),
      unit: "ms",
      floor: { what: `the same with ${lobby.games.length}`, value: median(few) },
      goal: { at: 2.5, of: "ratio" },
    },
  ]
}
