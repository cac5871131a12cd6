/*
 * Picks the page to draw from the page name in the casino context and feeds it from the casino's
 * data and the play state. Notices, the purse switch and the bonus panels are built here once and
 * handed to the catalogue pages and the home page through the context's `top` and `bottom`, while
 * the other pages get what they need as props. After a change the pages call `onChanged`, which
 * reloads the data, so the summary stays the one source of balances and bonuses.
 */
import type { CasinoBonus } from "@contract/casino.ts"
import type { ReactNode } from "react"
import { useSignOut } from "@/account/shared/use-sign-out.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Segments, Spinner } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { BetHistory } from "./bets/bet-history.tsx"
import { LiveFeed } from "./bets/live-feed.tsx"
import { ActiveBonusCards, BonusesPage } from "./bonus/bonus-cards.tsx"
import { BonusPanel, type BonusPanelProps, FreeSpinsBar } from "./bonus/bonus-panel.tsx"
import { DepositBonusToggle } from "./bonus/deposit-bonus-toggle.tsx"
import { CabinetTabs } from "./cabinet/cabinet-tabs.tsx"
import { CasinoProfile } from "./cabinet/profile-page.tsx"
import { CrashPage, LivePage, SlotsPage } from "./catalog/catalog-pages.tsx"
import { SectionHead } from "./catalog/section-head.tsx"
import { CasinoContext, useCasino } from "./context.tsx"
import { isGameFilter } from "./games.ts"
import { CasinoHome, PromoPage } from "./home/casino-home.tsx"
import css from "./panel.module.css"
import type { ChooseSlot, PlayMode } from "./play-rules.ts"
import { LeaderboardPage } from "./rating/rating.tsx"
import { VipPage } from "./status/status.tsx"
import type { CasinoData } from "./use-casino-data.ts"
import type { Play } from "./use-play.tsx"

/**
 * The dynamic import keeps this page's code out of the main bundle. The component is a named
 * export, so it is picked out of the module here.
 */
const ReferralPage = lazyScreen(() => import("./cabinet/referral-page.tsx").then((m) => m.ReferralPage))

interface Props {
  sub: string
  data: CasinoData
  play: Play
  onChooseSlot: ChooseSlot
}

/** The page that the player is on. */
export function PanelPage({ sub, data, play, onChooseSlot }: Props) {
  const { summary, setSummary, reload, catalog, hasCatalog } = data
  const casino = useCasino()
  const { page, games, cashier } = casino
  const me = useApp(({ user }) => user)
  const [signOut] = useSignOut()
  const { bank, balance, limits, referral, feed, bonus: bonusState } = summary
  const bonus = bonusState?.bonus

  const onChanged = () => void reload()
  // Shared by the home page and the bonuses page, where `offersOnly` is added.
  const bonusProps: BonusPanelProps = {
    b: bonusState,
    games,
    userId: me?.id,
    onPlay: play.playBonus,
    onChooseSlot,
    onChanged,
    waits: play.hasWindow,
  }
  // The two catalogue messages exclude each other: the spinner stands until there is a catalogue,
  // the notice only when one has come that is unconfigured or has no games. The purse switch needs
  // an active bonus, since otherwise there is nothing to choose between.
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
      {bonus?.status === "active" && (
        <PurseSwitch bonus={bonus} balance={balance} onBonus={play.onBonus} onChange={play.setPurse} />
      )}
    </>
  )
  // For the pages that list games. The home page takes `above` with the whole bonus panel instead
  // of this bar.
  const aboveGames = (
    <>
      {above}
      <FreeSpinsBar bonus={bonus} games={games} onPlay={play.playBonus} onChooseSlot={onChooseSlot} />
    </>
  )
  // Wraps the page in a copy of the casino context with only `top` and `bottom` replaced. Without
  // `bottom` it is set to undefined, so one from further up doesn't shine through.
  const withTop = (top: ReactNode, content: ReactNode, bottom?: ReactNode) => (
    <CasinoContext value={{ ...casino, top, bottom }}>{content}</CasinoContext>
  )

  switch (page) {
    case "slots":
      // `sub` can be any text from the address, so what isn't a known filter shows all slots.
      return withTop(aboveGames, <SlotsPage filter={isGameFilter(sub) ? sub : "all"} />)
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
          bonusCards={<ActiveBonusCards b={bonusState} onChooseSlot={onChooseSlot} onChanged={onChanged} />}
        />
      )
    case "referral":
      return (
        <ReferralPage
          r={referral}
          onChanged={onChanged}
          onCab={(cabinet) => {
            // Puts the new cabinet on the screen at once, and the reload then brings the server's
            // state. The `old!` holds because this page is drawn only once there is a summary.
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
            onChooseSlot={onChooseSlot}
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
    // Takes "home" and every name that no case knows, so a wrong address ends on the home page.
    // The live feed starts with the entries of the summary.
    default:
      return withTop(
        <>
          {above}
          <BonusPanel {...bonusProps} />
        </>,
        <CasinoHome />,
        <LiveFeed first={feed} providerGames={games} />,
      )
  }
}

interface PurseProps {
  bonus: CasinoBonus
  balance: number
  onBonus: boolean
  onChange: (purse: PlayMode) => void
}

/**
 * Shows both balances and reports the purse pressed. With 3 free spins left the bonus label ends
 * in " + 3 FS", and with none that part is left out.
 */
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
