import { type CasinoContextValue, gamesValue, lobbyValue } from "../context.tsx"

/** What the site does for its pages, whoever looks at them. */
export type SiteBase = Pick<CasinoContextValue, "page" | "query" | "setQuery" | "auth" | "support" | "rules">

/** The values before anything is loaded. */
export const EMPTY_HALL = {
  ...gamesValue([], 0),
  ...lobbyValue(),
  user: null,
  turnover: 0,
  bonusState: null,
  refPct: 0,
  play: () => {},
}
