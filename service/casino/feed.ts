import type { Socket } from "socket.io"
import type { FeedEntry } from "../../contract/casino.ts"
import { type Service, shared } from "../base/service.ts"
import { MILLION } from "../people/balances.ts"
import { GAMES } from "./games.ts"
import { playerOf } from "./players.ts"

const KEPT = 40
const BET_MS = 6000

interface Bet {
  entry: FeedEntry
  /** Not of invented players. */
  userId?: number
}

const room = shared(() => ({ watching: new Set<Socket>(), last: [] as Bet[] }))

function add(app: Service, bet: Bet) {
  const { watching, last } = room(app)
  last.unshift(bet)
  last.splice(KEPT)
  app.sockets.send(watching, "casino:feed", bet.entry)
}

/** The names of people who have not agreed stay out of it. */
export const publicName = (app: Service, userId: number) =>
  playerOf(app, userId).public_feed ? { display_name: app.accounts.users.get(userId)?.display_name } : undefined

/** Whoever no longer agrees is not named for earlier bets either. */
export const lastBets = (app: Service): FeedEntry[] =>
  room(app).last.map(({ entry, userId }) =>
    userId && entry.user ? { ...entry, user: publicName(app, userId) } : entry,
  )

export const tellFeed = (app: Service, userId: number, entry: Omit<FeedEntry, "user">) =>
  add(app, { entry: { ...entry, user: publicName(app, userId) }, userId })

/** Players who are nobody: they bet as long as somebody watches the feed. */
export const INVENTED = ["Марат", "Lucky_Fox", "Светлана", "Тимофей К.", "neon"]

export function feed(app: Service) {
  const { sockets, clock } = app
  const { watching } = room(app)
  sockets.on("casino:join", ({ socket }) => {
    watching.add(socket)
    return { feed: lastBets(app) }
  })
  sockets.on("casino:leave", ({ socket }) => void watching.delete(socket))
  sockets.onDisconnect(({ socket }) => void watching.delete(socket))

  const games = GAMES.filter(({ soon }) => !soon)
  let bets = 0
  let next = 0
  clock.everySecond(() => {
    if (watching.size === 0 || next > clock.now()) return
    next = clock.now() + BET_MS
    const at = bets++
    const stake = [0.4, 1, 0.2, 2.5, 0.6][at % 5]!
    const multiplier = [0, 1.5, 0, 4, 0, 0, 12][at % 7]!
    const entry = {
      game: `rgs:${games[(at * 5) % games.length]!.id}`,
      // One of them has not agreed to be named.
      user: at % 4 === 3 ? undefined : { display_name: INVENTED[at % INVENTED.length] },
      amount: stake,
      multiplier,
      payout: Math.round(stake * multiplier * MILLION) / MILLION,
    }
    add(app, { entry })
  })
}
