import type { CasinoSummary } from "@contract/casino.ts"
import { useCallback, useEffect, useMemo, useState } from "react"
import { useSignOut } from "@/account/shared/use-sign-out.ts"
import { listen } from "@/core/base/window-events.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { useP2pNew } from "@/exchange/shared/p2p-marks.ts"
import { SendSheet } from "@/screens.ts"
import { Session } from "@/shell/shared/session.tsx"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { CasinoContext, type CasinoContextValue } from "../context.tsx"
import { LegalPage } from "../legal/legal-doc.tsx"
import panel from "../panel.module.css"
import { CasinoPanelRoot } from "../panel-root.tsx"
import { CashierModal, type CashierTab } from "./cashier.tsx"
import { CasinoLayout } from "./casino-layout.tsx"
import { P2PBell } from "./p2p-bell.tsx"
import { CasinoP2PPage } from "./p2p-page.tsx"
import { EMPTY_HALL, type SiteBase } from "./site-base.ts"
import { SupportPage } from "./support-page.tsx"
import { type CasinoRoute, SITE_PAGES } from "./use-hash-route.ts"
import { CasinoWalletPage } from "./wallet-page.tsx"

interface Props {
  route: CasinoRoute
  go: (hash: string) => void
  base: SiteBase
}

/** The site of somebody signed in, with the session that its pages stand on. */
export const SignedInSite = ({ onLoggedOut, ...rest }: Props & { onLoggedOut: () => void }) => (
  <Session onLoggedOut={onLoggedOut}>
    <CasinoSignedIn {...rest} />
  </Session>
)

/** What the exchange opens on. */
interface Intent {
  p2p: string
  deal: number | null
}

/** Staked this month: the panel tells it, and on the site's own pages the service is asked. */
function useTurnover(page: string) {
  const [turnover, setTurnover] = useState<number | null>(null)
  const isMissing = turnover === null && SITE_PAGES.includes(page)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failed load is tried again on the next page
  useEffect(() => {
    if (!isMissing) return
    const abort = new AbortController()
    api<CasinoSummary>("/api/casino", { signal: abort.signal }).then(
      ({ turnover_month }) => setTurnover(Number(turnover_month) || 0),
      () => {},
    )
    return () => abort.abort()
  }, [isMissing, page])
  return [turnover ?? 0, setTurnover] as const
}

export function CasinoSignedIn({ route: [page, sub], go, base }: Props) {
  const user = useApp((app) => app.user)
  const p2pNew = useP2pNew()
  const { wallet, rubPerUsdt, reload, err } = useWallet()
  const [turnover, setTurnover] = useTurnover(page)
  const [signOut] = useSignOut()
  const [intent, setIntent] = useState<Intent | null>(null)
  const [cashier, setCashier] = useState<{ tab: CashierTab; need: number } | null>(null)
  const [isSending, setSending] = useState(false)
  const [deskKey, setDeskKey] = useState(0)

  const [lastPage, setLastPage] = useState(page)
  if (page !== lastPage) {
    setLastPage(page)
    if (page === "wallet") setIntent(null)
    if (page === "p2p") {
      setDeskKey(deskKey + 1)
      setIntent(intent ?? { p2p: p2pNew > 0 ? "deals" : "buy", deal: null })
    }
  }

  const openWallet = useCallback(
    (next: Intent) => {
      setDeskKey((key) => key + 1)
      setIntent(next)
      go("#/p2p")
    },
    [go],
  )
  const openCashier = useCallback(
    (tab: CashierTab = "deposit", need = 0) => {
      setCashier({ tab, need })
      void reload()
    },
    [reload],
  )
  useEffect(() => {
    const stops = [
      listen("vm:open-wallet", (wanted) => openWallet({ p2p: wanted?.p2p || "deals", deal: wanted?.deal || null })),
      listen("vm:need-vlm", ({ need }) => openCashier("deposit", Number(need) || 0)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [openWallet, openCashier])

  const value = useMemo<CasinoContextValue>(
    () => ({
      ...EMPTY_HALL,
      ...base,
      user,
      turnover,
      reportTurnover: setTurnover,
      cashier: () => openCashier(),
    }),
    [base, user, turnover, setTurnover, openCashier],
  )
  const balance = wallet?.balances.VLM ?? (wallet ? 0 : null)
  const money = { wallet, error: err, onRetry: reload }

  const draw = () => {
    switch (page) {
      case "wallet":
        return (
          <CasinoWalletPage
            {...money}
            rubPerUsdt={rubPerUsdt}
            onCashier={openCashier}
            onSend={() => setSending(true)}
            p2pNew={p2pNew}
          />
        )
      case "p2p":
        return (
          <CasinoP2PPage
            key={deskKey}
            {...money}
            onChanged={reload}
            initialTab={intent?.p2p}
            initialDeal={intent?.deal}
            p2pNew={p2pNew}
          />
        )
      case "support":
        return <SupportPage />
      default:
        return <LegalPage id={sub} onSupport={base.support} />
    }
  }
  return (
    <CasinoContext value={value}>
      <CasinoLayout
        active={page}
        balance={balance}
        rub={rubPerUsdt}
        p2pNew={p2pNew}
        name={user.display_name || user.username || "Игрок"}
        onLogout={() => void signOut()}
        bell={<P2PBell onOpenDeal={(deal) => openWallet({ p2p: "deals", deal })} />}
      >
        {SITE_PAGES.includes(page) ? (
          <div className={panel.page} key={page}>
            {draw()}
          </div>
        ) : (
          <CasinoPanelRoot page={page} sub={sub} />
        )}
      </CasinoLayout>
      {cashier && (
        <CashierModal
          key={`${cashier.tab} ${cashier.need}`}
          {...cashier}
          {...money}
          onClose={() => setCashier(null)}
          onDone={reload}
          onRub={(tab) => {
            setCashier(null)
            openWallet({ p2p: tab || "buy", deal: null })
          }}
        />
      )}
      {isSending && (
        <SendSheet
          open
          wallet={wallet}
          onClose={() => {
            setSending(false)
            void reload()
          }}
        />
      )}
    </CasinoContext>
  )
}
