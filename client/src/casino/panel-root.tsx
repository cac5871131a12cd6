import type { CasinoBonus, CasinoGame, CasinoSummary, ConsentState } from "@contract/casino.ts"
import { type ReactNode, useContext, useEffect, useMemo, useRef, useState } from "react"
import { useSignOut } from "@/account/shared/use-sign-out.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { askConfirm, Empty, Segments, Spinner, useToast, Waiting } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { needVlm } from "@/wallet/shared/need-vlm.ts"
import { BetHistory } from "./bets/bet-history.tsx"
import { LiveFeed } from "./bets/live-feed.tsx"
import { ActiveBonusCards, BonusesPage } from "./bonus/bonus-cards.tsx"
import { BonusPanel, type BonusPanelProps, FreeSpinsBar } from "./bonus/bonus-panel.tsx"
import { DepositBonusToggle } from "./bonus/deposit-bonus-toggle.tsx"
import { CabinetTabs } from "./cabinet/cabinet-tabs.tsx"
import { CasinoProfile } from "./cabinet/profile-page.tsx"
import { CasinoIcon } from "./casino-icon.tsx"
import { CrashPage, LivePage, SlotsPage } from "./catalog/catalog-pages.tsx"
import { SectionHead } from "./catalog/section-head.tsx"
import { CasinoContext, type CasinoContextValue, gamesValue, lobbyValue, parseCasinoHash } from "./context.tsx"
import { GameFrame } from "./frame/game-frame.tsx"
import { pushRecent } from "./game-lists.ts"
import { isGameFilter, isSlot } from "./games.ts"
import { CasinoHome, PromoPage } from "./home/casino-home.tsx"
import { ConsentSheet } from "./legal/consent-sheet.tsx"
import { LegalLinks } from "./legal/legal-links.tsx"
import css from "./panel.module.css"
import { decidePlay, type PlayMode } from "./play-rules.ts"
import { LeaderboardPage } from "./rating/rating.tsx"
import { VipPage } from "./status/status.tsx"
import { useCasinoData } from "./use-casino-data.ts"

const ReferralPage = lazyScreen(() => import("./cabinet/referral-page.tsx").then((m) => m.ReferralPage))

const PANEL_TABS = [
  { id: "home", label: "Главная", icon: "home" },
  { id: "slots", label: "Слоты", icon: "slots" },
  { id: "crash", label: "Столы", icon: "cards" },
  { id: "tournaments", label: "Турниры", icon: "trophy" },
  { id: "bonuses", label: "Бонусы", icon: "gift" },
  { id: "promo", label: "Акции", icon: "megaphone" },
  { id: "referral", label: "Друзья", icon: "users" },
  { id: "vip", label: "Статусы", icon: "crown" },
  { id: "history", label: "История", icon: "history" },
]
const LATER = "vm_consent_later"
const NO_GAMES: CasinoGame[] = []

interface OpenGame {
  game: CasinoGame
  mode: PlayMode
}

/** Without a page it keeps its own place, header and tabs, as in the messenger. */
interface Props {
  page?: string
  sub?: string
}

/** The casino of somebody signed in. */
export function CasinoPanelRoot(props: Props) {
  const data = useCasinoData()
  const { summary, isUnderage, failed, reloadAll } = data
  if (summary) return <Casino {...props} data={data} summary={summary} />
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
  data: ReturnType<typeof useCasinoData>
  summary: CasinoSummary
}

function Casino({ page: shownPage, sub = "", data, summary }: CasinoProps) {
  const { reload, setSummary, catalog, hasCatalog, lobby } = data
  const toast = useToast()
  const isMounted = useMounted()
  const [signOut] = useSignOut()
  const host = useContext(CasinoContext)
  const { me, openServiceChat } = useApp(({ user, openServiceChat }) => ({ me: user, openServiceChat }))
  const isEmbedded = shownPage === undefined
  const [route, setRoute] = useState<[page: string, sub: string]>(["home", ""])
  const [query, setQuery] = useState("")
  const [page, subPage] = isEmbedded ? route : [shownPage, sub]

  const [open, setOpen] = useState<OpenGame | null>(null)
  /** The service wants the rules accepted; then this game goes on. */
  const [wanted, setWanted] = useState<OpenGame | null>(null)
  const [isLater, setLater] = useState(() => readKey(LATER, "sessionStorage") === "1")
  const [purse, setPurse] = useState<PlayMode | null>(null)

  const games = catalog?.games ?? NO_GAMES
  const bonus = summary.bonus?.bonus
  const isBonusActive = bonus?.status === "active"
  const onBonus = isBonusActive && purse !== "real"

  const launch = (game: CasinoGame, mode: PlayMode) => {
    pushRecent(game.id)
    setOpen({ game, mode })
  }
  const playGame = async (game: CasinoGame) => {
    const verdict = decidePlay(game, summary, games, onBonus)
    if (verdict.say) toast(verdict.say, "info")
    if (verdict.need) needVlm(null, { need: verdict.need })
    if (!verdict.open || (verdict.ask && !(await askConfirm(verdict.ask)))) return
    if (isMounted()) launch(game, verdict.open)
  }
  const playBonus = (game: CasinoGame) => {
    setPurse("bonus")
    launch(game, "bonus")
  }

  const [askSupport] = useAction(async () => raise("vm:open-chat", (await openServiceChat("support")).id))
  const go = (hash: string) => {
    const [next, sub] = parseCasinoHash(hash)
    if (next === "wallet") raise("vm:open-wallet", {})
    else if (next === "p2p") raise("vm:open-wallet", { p2p: "buy" })
    else if (next === "support") void askSupport()
    else setRoute([next, sub])
  }
  const chooseSlot = () => {
    setPurse("bonus")
    if (isEmbedded) setRoute(["slots", ""])
    else location.hash = "#/slots"
  }
  const cashier = host?.cashier ?? (() => needVlm(null))

  const current = useRef({ playGame, go, askSupport, cashier })
  current.current = { playGame, go, askSupport, cashier }

  const { reportTurnover } = host ?? {}
  const turnover = Number(summary.turnover_month) || 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every summary
  useEffect(() => reportTurnover?.(turnover), [summary])

  const { consent, limits, bank, referral, bonus: bonusState } = summary
  const isAsked = wanted !== null || (consent.needed && !isLater)

  const freeGame = isBonusActive && bonus.spins_left > 0 ? bonus.game_id : undefined
  const gamesPart = useMemo(() => gamesValue(games, catalog?.jackpot_vlm), [games, catalog?.jackpot_vlm])
  const refPct = referral.link ? Number(referral.pct) || 0 : 0
  const value = useMemo<CasinoContextValue>(
    () => ({
      auth: () => {},
      support: () => current.current.go("#/support"),
      rules: () => raise("vm:open-rules", "casino"),
      ...(isEmbedded ? { go: (hash) => current.current.go(hash), query, setQuery } : { query: "", setQuery: () => {} }),
      ...host,
      user: host?.user ?? me,
      cashier: () => current.current.cashier(),
      ...{ page, turnover, bonusState, refPct },
      ...gamesPart,
      ...lobbyValue(lobby),
      play: (game) => void current.current.playGame(game),
      markerOf: (game) => (game.id === freeGame ? "фриспины" : onBonus && isSlot(game) ? "бонус" : null),
    }),
    [isEmbedded, query, host, me, page, turnover, bonusState, refPct, gamesPart, lobby, freeGame, onBonus],
  )

  const onChanged = () => void reload()
  const bonusProps: BonusPanelProps = {
    ...{ b: bonusState, games, userId: me?.id, onPlay: playBonus, onChooseSlot: chooseSlot, onChanged },
    waits: isAsked || open !== null,
  }
  const above = (
    <>
      {bank.paused && <p className="notice">Игры на паузе.</p>}
      {!hasCatalog && (
        <p className={css.loading}>
          <Spinner size={18} /> Загружаем каталог игр…
        </p>
      )}
      {hasCatalog && !(catalog?.configured && games.length > 0) && (
        <p className="notice">Каталог игр провайдера сейчас не отвечает — попробуйте чуть позже.</p>
      )}
      {isBonusActive && <PurseSwitch bonus={bonus} balance={summary.balance} onBonus={onBonus} onChange={setPurse} />}
    </>
  )
  const aboveGames = (
    <>
      {above}
      <FreeSpinsBar bonus={bonus} games={games} onPlay={playBonus} onChooseSlot={chooseSlot} />
    </>
  )
  const withTop = (top: ReactNode, content: ReactNode, bottom?: ReactNode) => (
    <CasinoContext value={{ ...value, top, bottom }}>{content}</CasinoContext>
  )

  const draw = () => {
    switch (page) {
      case "slots":
        return withTop(aboveGames, <SlotsPage filter={isGameFilter(subPage) ? subPage : "all"} />)
      case "crash":
      case "tables":
        return withTop(aboveGames, <CrashPage />)
      case "live":
        return <LivePage />
      case "tournaments":
      case "top":
        return <LeaderboardPage publicFeed={limits.public_feed} onChanged={onChanged} />
      case "vip":
        return (
          <>
            <CabinetTabs active="vip" />
            <VipPage />
          </>
        )
      case "profile":
        return (
          <CasinoProfile
            data={summary}
            user={me}
            onLogout={() => void signOut()}
            onCashier={cashier}
            bonusCards={<ActiveBonusCards b={bonusState} onChooseSlot={chooseSlot} onChanged={onChanged} />}
          />
        )
      case "referral":
        return (
          <ReferralPage
            r={referral}
            onChanged={onChanged}
            onCab={(cabinet) => {
              setSummary((old) => ({ ...old!, referral: { ...old!.referral, cabinet } }))
              onChanged()
            }}
          />
        )
      case "bonuses":
        return (
          <>
            <CabinetTabs active="bonuses" />
            <BonusesPage
              b={bonusState}
              onChooseSlot={chooseSlot}
              onChanged={onChanged}
              onCashier={cashier}
              offers={<BonusPanel {...bonusProps} offersOnly />}
              depositToggle={<DepositBonusToggle />}
            />
          </>
        )
      case "history":
        return (
          <>
            <CabinetTabs active="history" />
            <section>
              <SectionHead title="История игр" icon="history" />
              <BetHistory providerGames={games} />
            </section>
          </>
        )
      case "promo":
        return <PromoPage />
      default:
        return withTop(
          <>
            {above}
            <BonusPanel {...bonusProps} />
          </>,
          <CasinoHome />,
          <LiveFeed first={summary.feed} providerGames={games} />,
        )
    }
  }

  const content = (
    <div className={css.page} key={page}>
      {draw()}
    </div>
  )

  return (
    <CasinoContext value={value}>
      {isEmbedded ? (
        <Room summary={summary} page={page} onPage={(next) => setRoute([next, ""])} onCashier={cashier}>
          {content}
        </Room>
      ) : (
        content
      )}
      {open && (
        <GameFrame
          key={`${open.game.id} ${open.mode}`}
          {...open}
          onClose={(closed) => {
            setOpen(null)
            // Asked for earlier, the balance would still lack what the last round has won.
            void closed.then(reload)
          }}
          onSwitchReal={
            open.mode === "bonus"
              ? (game, closed) => {
                  setPurse("real")
                  setOpen({ game, mode: "real" })
                  void closed.then(reload)
                }
              : undefined
          }
          onNeedConsent={() => {
            setOpen(null)
            setWanted(open)
          }}
        />
      )}
      {isAsked && (
        <ConsentSheet
          consent={consent}
          onAccepted={({ refreshed, ...next }) => {
            setSummary((old) => ({ ...old!, consent: next }))
            if (refreshed) return
            setWanted(null)
            if (wanted) setOpen(wanted)
          }}
          onClose={() => {
            setWanted(null)
            setLater(true)
            writeKey(LATER, "1", "sessionStorage")
          }}
        />
      )}
    </CasinoContext>
  )
}

interface PurseProps {
  bonus: CasinoBonus
  balance: number
  onBonus: boolean
  onChange: (purse: PlayMode) => void
}

const PurseSwitch = ({ bonus, balance, onBonus, onChange }: PurseProps) => (
  <Segments
    label="На что играть"
    value={onBonus ? "bonus" : "real"}
    onChange={onChange}
    choices={[
      {
        key: "bonus",
        label: `🎁 Бонус · ${fmtVlm(bonus.balance)}${bonus.spins_left > 0 ? ` + ${bonus.spins_left} FS` : ""}`,
      },
      { key: "real", label: `Основной · ${fmtVlm(balance)}` },
    ]}
  />
)

interface RoomProps {
  summary: CasinoSummary
  page: string
  onPage: (page: string) => void
  onCashier: () => void
  children: ReactNode
}

/** The casino's own walls inside the messenger. */
function Room({ summary, page, onPage, onCashier, children }: RoomProps) {
  const room = useRef<HTMLDivElement>(null)
  const { balance, bonus: state, bank } = summary
  const bonus = state?.bonus
  useDismiss(LEVELS.screen, () => onPage("home"), page !== "home")
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top
  useEffect(() => {
    room.current?.scrollTo({ top: 0 })
    room.current?.querySelector("[aria-label='Казино'] [aria-current]")?.scrollIntoView({ block: "nearest" })
  }, [page])
  return (
    <div ref={room} className={css.room}>
      <header className={css.balance}>
        <div>
          <small>Баланс</small>
          <b>
            {fmtVlm(balance)} <span>{COIN}</span>
          </b>
          {bonus && (
            <small>
              Бонусный: {fmtVlm(bonus.balance)}
              {bonus.spins_left > 0 && ` · ${bonus.spins_left} фриспинов`}
            </small>
          )}
        </div>
        {bank.paused ? (
          <span className="chip red">пауза</span>
        ) : (
          <button type="button" className="btn amber" onClick={onCashier}>
            Пополнить
          </button>
        )}
      </header>
      <nav className={css.tabs} aria-label="Казино">
        {PANEL_TABS.map(({ id, label, icon }) => (
          <button key={id} type="button" aria-current={id === page ? "page" : undefined} onClick={() => onPage(id)}>
            <CasinoIcon name={icon} size={18} />
            {label}
          </button>
        ))}
      </nav>
      {children}
      <LegalLinks />
    </div>
  )
}
