/*
 * Loads the person's bets once the list is mounted and draws a line for each, in the order in
 * which the service sends them. Until there is data, the waiting view stands in its place and
 * offers another try after an error.
 */
import type { CasinoBet, CasinoGame, CasinoHistoryReply } from "@contract/casino.ts"
import { formatShortMoment } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Empty, Waiting } from "@/core/ui/kit.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { gameGlyphOf, gameTitleOf } from "../games.ts"
import css from "./bets.module.css"

export const fmtBetTime = formatShortMoment

/**
 * `settled` is asked first, so an open bet shows no loss. The payout is shown whole, without the
 * stake taken off: a stake of 100 that pays 150 reads +150, and one that pays 0 reads −100.
 */
function outcomeOf({ settled, payout, amount }: CasinoBet): string {
  if (!settled) return "…"
  return payout > 0 ? `+${fmtVlm(payout)}` : `−${fmtVlm(amount)}`
}

/** The person's own bets. */
export function BetHistory({ providerGames }: { providerGames: CasinoGame[] }) {
  // A reply without `bets` becomes an empty list; left undefined, it would look like loading
  // without end.
  const { data, error, reload } = useLoad(
    async (signal) => (await api<CasinoHistoryReply>("/api/casino/history", { signal })).bets ?? [],
    [],
  )
  if (!data) return <Waiting error={error} onRetry={reload} />
  if (data.length === 0) return <Empty icon="dice" title="Ставок пока нет" />
  return (
    <ul className={css.history}>
      {data.map((bet) => (
        <li key={bet.id} className={bet.payout > 0 ? `${css.line} ${css.won}` : css.line}>
          <span aria-hidden="true">{gameGlyphOf(bet.game)}</span>
          <div>
            <p>
              <b>{gameTitleOf(bet.game, providerGames)}</b> <small>{fmtBetTime(bet.at)}</small>
            </p>
            <small>
              ставка {fmtVlm(bet.amount)} {COIN}
              {bet.settled && bet.multiplier !== null && ` · ×${bet.multiplier.toFixed(2)}`}
              {!bet.settled && " · идёт"}
            </small>
          </div>
          <strong>{outcomeOf(bet)}</strong>
        </li>
      ))}
    </ul>
  )
}
