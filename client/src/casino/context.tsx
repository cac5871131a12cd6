import type { CasinoBonusState, CasinoGame, CasinoLobby, CasinoOffers, RatingSettings } from "@contract/casino.ts"
import type { User } from "@contract/user.ts"
import { type ComponentProps, createContext, type ReactNode, useContext } from "react"
import { hotIdsOf } from "./games.ts"

export { fmtCoin as fmtCasinoVlm } from "@/wallet/shared/money.ts"

/** What the place in which the casino runs does for its pages. */
export interface CasinoHost {
  /** Null for a guest. */
  user: Pick<User, "id" | "username" | "display_name"> | null
  /** Staked of one's own money this month. */
  turnover: number
  /** Asks a guest to sign in; `note` says what for. */
  auth: (mode?: "login" | "register", note?: string) => void
  /** Opens the top-up. */
  cashier: () => void
  support: () => void
  rules: () => void
  /** The search for games. */
  query: string
  setQuery: (query: string) => void
  /** Follows a link in its own way; without it the browser does. */
  go?: (hash: string) => void
  reportTurnover?: (turnover: number) => void
}

/** Where the player was on a page, for when they come back to it. */
export interface CasinoPlace {
  top: number
  /** So many of its games were drawn. */
  drawn?: number
}

export interface CasinoContextValue extends CasinoHost {
  page: string
  /** Without it each page begins at its top. */
  place?: CasinoPlace
  games: CasinoGame[]
  /** Marked "Hit". */
  hotIds: ReadonlySet<string>
  jackpot: number
  weeklyPrize: number
  /** In percent, by place. */
  prizeSplit: number[]
  rating: RatingSettings | null
  offers: CasinoOffers | null
  bonusState: CasinoBonusState | null
  /** 0 as long as the person has no link of their own. */
  refPct: number
  play: (game: CasinoGame) => void
  /** What playing this game would cost, when not money. */
  markerOf?: (game: CasinoGame) => string | null
  /** Stand before and after the page's own blocks. */
  top?: ReactNode
  bottom?: ReactNode
}

export const CasinoContext = createContext<CasinoContextValue | null>(null)

/** Null outside of the casino, where none of its pages is. */
export const useCasino = () => useContext(CasinoContext) as CasinoContextValue

/** What the pages read of the games. */
export const gamesValue = (games: CasinoGame[], jackpot: unknown) => ({
  games,
  hotIds: hotIdsOf(games),
  jackpot: Number(jackpot) || 0,
})

/** What the pages read of the public lobby, also before it is there. */
export const lobbyValue = (lobby?: Partial<CasinoLobby> | null) => ({
  weeklyPrize: Number(lobby?.weekly_prize_vlm) || 0,
  prizeSplit: lobby?.prize_split ?? [50, 30, 20],
  rating: lobby?.rating ?? null,
  offers: lobby?.offers ?? null,
})

/** "#/slots/fav" is ["slots", "fav"]. */
export function parseCasinoHash(hash: string): [page: string, sub: string] {
  const [page, sub] = hash.replace(/^#\/?/, "").split(/[/?]/)
  return [page || "home", sub ?? ""]
}

/** A link to another page of the casino. */
export function CasinoLink({ href, onClick, ...rest }: ComponentProps<"a"> & { href: string }) {
  const go = useContext(CasinoContext)?.go
  return (
    <a
      {...rest}
      href={href}
      onClick={(event) => {
        onClick?.(event)
        if (event.defaultPrevented || !go) return
        event.preventDefault()
        go(href)
      }}
    />
  )
}
