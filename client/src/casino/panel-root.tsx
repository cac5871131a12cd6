/*
 * Loads the casino's data and decides what a signed-in person sees: the casino, the age gate, a
 * waiting sign or a retry. With a summary, `Casino` builds the context that the pages below live
 * on, merging its own values with those of a surrounding host. It runs in two ways: with a `page`
 * prop the parent and the address choose the page, and without one it is embedded, keeps its own
 * route and draws `PanelRoom` around the page.
 */
import type { CasinoGame, ConsentState } from "@contract/casino.ts"
import { useContext, useEffect, useMemo, useRef, useState } from "react"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Empty, Waiting } from "@/core/ui/kit.ts"
import { needVlm } from "@/wallet/shared/need-vlm.ts"
import { CasinoContext, type CasinoContextValue, gamesValue, lobbyValue, parseCasinoHash } from "./context.tsx"
import { isSlot } from "./games.ts"
import { ConsentSheet } from "./legal/consent-sheet.tsx"
import css from "./panel.module.css"
import { PanelPage } from "./panel-page.tsx"
import { PanelRoom } from "./panel-room.tsx"
import type { ChooseSlot } from "./play-rules.ts"
import { type CasinoData, useCasinoData } from "./use-casino-data.ts"
import { usePlay } from "./use-play.tsx"

/**
 * One shared array, so that `games` stays the same object between renders while there is no
 * catalogue, and the memos that depend on it hold.
 */
const NO_GAMES: CasinoGame[] = []

/** Without a page it keeps its own place, header and tabs, as in the messenger. */
interface Props {
  page?: string
  sub?: string
}

/** The casino of somebody signed in. */
export function CasinoPanelRoot(props: Props) {
  const data = useCasinoData()
  const { summary, isUnderage, failed, reloadAll } = data
  // Checked first, so a casino already loaded stays on the screen even if `failed` is set as well.
  if (summary) return <Casino {...props} data={{ ...data, summary }} />
  if (isUnderage) return <AgeGate onPassed={reloadAll} />
  if (!failed) return <Waiting />
  return (
    <Empty icon="refresh" title="Не удалось загрузить казино" text="Проверьте интернет или VPN и попробуйте ещё раз.">
      <button type="button" className="btn primary" onClick={reloadAll}>
        Повторить
      </button>
    </Empty>
  )
}

/**
 * Fetches the consent state on a press, and having it is what opens the sheet.
 */
function AgeGate({ onPassed }: { onPassed: () => void }) {
  const [consent, setConsent] = useState<ConsentState>()
  const [ask, busy] = useAction(async () => setConsent(await api<ConsentState>("/api/legal/consent")))
  return (
    <Empty
      icon="shield"
      title="Казино — только для взрослых"
      text="Подтвердите, что вам есть 18 лет, и примите правила казино — спросим один раз."
    >
      <button type="button" className="btn primary" disabled={busy} onClick={() => void ask()}>
        Мне есть 18 лет
      </button>
      {consent && (
        <ConsentSheet
          consent={consent}
          onAccepted={(next) => {
            // With `refreshed` nothing has been accepted yet, so the sheet stays open with the
            // newer edition. Only a real acceptance closes it and loads the casino again.
            setConsent(next.refreshed ? next : undefined)
            if (!next.refreshed) onPassed()
          }}
          onClose={() => setConsent(undefined)}
        />
      )}
    </Empty>
  )
}

interface CasinoProps extends Props {
  data: CasinoData
}

function Casino({ page: shownPage, sub = "", data }: CasinoProps) {
  const { summary, catalog, lobby } = data
  const host = useContext(CasinoContext)
  const { me, openServiceChat } = useApp(({ user, openServiceChat }) => ({ me: user, openServiceChat }))
  const isEmbedded = shownPage === undefined
  const [route, setRoute] = useState<[page: string, sub: string]>(["home", ""])
  const [query, setQuery] = useState("")
  // The own route counts only when embedded. Otherwise the props decide, and `setRoute` would
  // change nothing on the screen.
  const [page, subPage] = isEmbedded ? route : [shownPage, sub]
  const games = catalog?.games ?? NO_GAMES
  const play = usePlay(data, games)

  const [askSupport] = useAction(async () => raise("vm:open-chat", (await openServiceChat("support")).id))
  // Wallet, P2P and support aren't pages here but windows of the messenger, so they are raised as
  // events and the route stays where it is.
  const go = (hash: string) => {
    const [next, sub] = parseCasinoHash(hash)
    if (next === "wallet") raise("vm:open-wallet", {})
    else if (next === "p2p") raise("vm:open-wallet", { p2p: "buy" })
    else if (next === "support") void askSupport()
    else setRoute([next, sub])
  }
  // The purse is set before the way to the slots is taken, so they open with the right one.
  const chooseSlot: ChooseSlot = (purse) => {
    play.setPurse(purse)
    if (isEmbedded) setRoute(["slots", ""])
    else location.hash = "#/slots"
  }

  // Holds the newest `play` and `go`, renewed with every render. The context's callbacks read them
  // from here, so the memo below needn't depend on them and doesn't change each time.
  const current = useRef({ play: play.play, go })
  current.current = { play: play.play, go }

  const { reportTurnover } = host ?? {}
  const turnover = Number(summary.turnover_month) || 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every summary
  useEffect(() => reportTurnover?.(turnover), [summary])

  const { referral, bonus: bonusState } = summary
  const { onBonus } = play
  const bonus = bonusState?.bonus
  // Undefined unless an active bonus has spins left, and then equal to no game's id. It is also
  // empty while the spins aren't bound to a game.
  const freeGame = bonus?.status === "active" && bonus.spins_left > 0 ? bonus.game_id : undefined
  const gamesPart = useMemo(() => gamesValue(games, catalog?.jackpot_vlm), [games, catalog?.jackpot_vlm])
  const refPct = referral.link ? Number(referral.pct) || 0 : 0
  // The order of the spreads matters: what stands before `...host` is a default that the host may
  // replace, and what stands after it always wins.
  const value = useMemo<CasinoContextValue>(
    () => ({
      auth: () => {},
      cashier: () => needVlm(null),
      support: () => current.current.go("#/support"),
      rules: () => raise("vm:open-rules", "casino"),
      ...(isEmbedded ? { go: (hash) => current.current.go(hash), query, setQuery } : { query: "", setQuery: () => {} }),
      ...host,
      user: host?.user ?? me,
      page,
      turnover,
      bonusState,
      refPct,
      ...gamesPart,
      ...lobbyValue(lobby),
      play: (game) => void current.current.play(game),
      // The game with the free spins is marked as such even while the bonus purse is on. The other
      // slots are marked only with that purse.
      markerOf: (game) => (game.id === freeGame ? "фриспины" : onBonus && isSlot(game) ? "бонус" : null),
    }),
    [isEmbedded, query, host, me, page, turnover, bonusState, refPct, gamesPart, lobby, freeGame, onBonus],
  )
  // The key mounts the page anew when its name changes, so no local state passes from one page to
  // the next. A change of `sub` alone keeps it.
  const content = (
    <div className={css.page} key={page}>
      <PanelPage sub={subPage} data={data} play={play} onChooseSlot={chooseSlot} />
    </div>
  )

  return (
    <CasinoContext value={value}>
      {isEmbedded ? (
        <PanelRoom summary={summary} page={page} onPage={(next) => setRoute([next, ""])}>
          {content}
        </PanelRoom>
      ) : (
        content
      )}
      {play.windows}
    </CasinoContext>
  )
}
