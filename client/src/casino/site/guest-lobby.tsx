import type { CasinoLobby } from "@contract/casino.ts"
import { useEffect, useMemo, useRef } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { LoadError, Spinner } from "@/core/ui/kit.ts"
import { CrashPage, LivePage, SlotsPage } from "../catalog/catalog-pages.tsx"
import { CasinoContext, type CasinoContextValue, gamesValue, lobbyValue } from "../context.tsx"
import { isGameFilter } from "../games.ts"
import { CasinoHome, LoginNeeded, PromoPage } from "../home/casino-home.tsx"
import { LegalPage } from "../legal/legal-doc.tsx"
import panel from "../panel.module.css"
import { RatingPage } from "../rating/rating.tsx"
import { VipPage } from "../status/status.tsx"
import { CasinoLayout } from "./casino-layout.tsx"
import css from "./site.module.css"
import { EMPTY_HALL, type SiteBase } from "./site-base.ts"
import { SupportPage } from "./support-page.tsx"
import type { CasinoRoute } from "./use-hash-route.ts"

/** Pages of one's own, and what a guest reads there. */
const PERSONAL: Record<string, string | undefined> = {
  wallet: "Войдите, чтобы открыть кошелёк: пополнение, вывод и история.",
  p2p: "Войдите, чтобы купить или продать USDT VLM через P2P-обмен.",
  history: "Войдите, чтобы увидеть историю своих игр.",
  profile: "Войдите, чтобы увидеть профиль и статус.",
  bonuses: "Войдите, чтобы видеть свои бонусы, фриспины и промокоды.",
  referral: "Войдите, чтобы получить ссылку для друзей и процент от дохода казино с их игр.",
}

/** Pages drawn from the lobby's data: shown without it, their content would jump a moment later. */
const OF_THE_LOBBY = ["home", "slots", "crash", "tournaments", "promo"]

interface Props {
  route: CasinoRoute
  base: SiteBase
  /** The page is drawn: there is time to load what may come next. */
  onReady: () => void
}

/** The casino for a visitor: everything can be looked at, and playing begins with the sign-in. */
export function GuestLobby({ route: [page, sub], base, onReady }: Props) {
  const { data, error, reload } = useLoad(
    (signal) => api<CasinoLobby>("/api/casino-public/lobby", { auth: false, signal }),
    [],
  )
  const isWaiting = !data && !error
  const failure = !data && error && <LoadError error={error} onRetry={reload} />
  const tellReady = useRef(onReady)
  useEffect(() => {
    if (!isWaiting) tellReady.current()
  }, [isWaiting])

  const value = useMemo<CasinoContextValue>(
    () => ({
      ...EMPTY_HALL,
      ...base,
      ...gamesValue(data?.games ?? [], data?.jackpot_vlm),
      ...lobbyValue(data),
      refPct: Number(data?.ref_pct) || 0,
      play: ({ title }) => base.auth("login", `Войдите или зарегистрируйтесь, чтобы играть в «${title}».`),
      cashier: () => base.auth("login", "Войдите, чтобы пополнить баланс."),
    }),
    [base, data],
  )

  const draw = () => {
    const personal = PERSONAL[page]
    if (personal) return <LoginNeeded text={personal} />
    switch (page) {
      case "slots":
        if (failure) return failure
        return <SlotsPage filter={isGameFilter(sub) ? sub : "all"} />
      case "crash":
        return failure || <CrashPage />
      case "live":
        return <LivePage />
      case "tournaments":
        return <RatingPage board={null} />
      case "promo":
        return <PromoPage />
      case "vip":
        return <VipPage />
      case "support":
        return <SupportPage />
      case "legal":
        return <LegalPage id={sub} onSupport={base.support} />
      default:
        return (
          <>
            {failure}
            <CasinoHome />
          </>
        )
    }
  }
  return (
    <CasinoContext value={value}>
      <CasinoLayout active={page}>
        <div className={panel.page} key={page}>
          {isWaiting && OF_THE_LOBBY.includes(page) ? (
            <div className={css.loading}>
              <Spinner size={26} />
            </div>
          ) : (
            draw()
          )}
        </div>
      </CasinoLayout>
    </CasinoContext>
  )
}
