/*
 * Shows the latest bets of the players and keeps them current over the socket. The list starts
 * from `first`, is replaced by the reply to joining, and then grows at the top with each event.
 * Joining is repeated whenever the socket connects, and unmounting leaves the feed.
 */
import type { CasinoGame, FeedEntry } from "@contract/casino.ts"
import { useEffect, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { SectionHead } from "../catalog/section-head.tsx"
import { gameGlyphOf, gameTitleOf } from "../games.ts"
import css from "./bets.module.css"

/**
 * More are kept than the 25 that are shown; the cut at 40 stops the list from growing as long as
 * the page is open.
 */
const KEPT = 40
const SHOWN = 25

/** The latest bets of all players, as they come: nothing else is drawn anew with each. `first`: what the summary has brought. */
export function LiveFeed({ first, providerGames }: { first: FeedEntry[] | undefined; providerGames: CasinoGame[] }) {
  const app = useAppStore()
  const [feed, setFeed] = useState<{ key: number; entry: FeedEntry }[]>([])
  // Replaces the whole list whenever the summary brings another array; undefined empties it.
  useEffect(() => setFeed(keyed(first)), [first])

  useEffect(() => {
    // A reply to joining may come after the unmounting, and must then be ignored.
    let isShown = true
    const { on, emit, request } = app.getState()
    // The service forgets who watches when the connection is lost.
    const join = () =>
      request("casino:join", {}).then(
        ({ feed }) => isShown && feed && setFeed(keyed(feed)),
        () => {},
      )
    void join()
    const stops = [
      listen("vm:socket-connect", () => void join()),
      on("casino:feed", (entry) => setFeed((old) => [...keyed([entry]), ...old].slice(0, KEPT))),
    ]
    // Runs before the next effect too, so listeners never pile up if the store changes.
    return () => {
      isShown = false
      for (const stop of stops) stop()
      emit("casino:leave", undefined)
    }
  }, [app])

  if (feed.length === 0) return null
  return (
    <section className={css.feed}>
      <SectionHead title="Живая лента" icon="live" />
      <ul>
        {feed.slice(0, SHOWN).map(({ key, entry }) => (
          <FeedLine key={key} e={entry} providerGames={providerGames} />
        ))}
      </ul>
    </section>
  )
}

/**
 * Shared by the whole module, so a key is never given twice. A new bet on top leaves the keys of
 * the others alone, and React adds one line instead of rewriting them all.
 */
let count = 0
const keyed = (entries: FeedEntry[] = []) => entries.map((entry) => ({ key: ++count, entry }))

/**
 * Unlike the own history, a bet without a payout shows a dash and not the lost stake. A multiplier
 * of 0 or none at all is left out.
 */
export function FeedLine({ e, providerGames }: { e: FeedEntry; providerGames: CasinoGame[] }) {
  const won = e.payout > 0
  return (
    <li className={won ? `${css.line} ${css.won}` : css.line}>
      <span aria-hidden="true">{gameGlyphOf(e.game)}</span>
      <div>
        <p>
          <b>{e.user?.display_name || "Игрок"}</b> · {gameTitleOf(e.game, providerGames)}
        </p>
        <small>
          ставка {fmtVlm(e.amount)} {COIN}
          {e.multiplier ? ` · ×${e.multiplier.toFixed(2)}` : ""}
          {e.jackpot && " · джекпот"}
        </small>
      </div>
      <strong>{won ? `+${fmtVlm(e.payout)}` : "—"}</strong>
    </li>
  )
}
