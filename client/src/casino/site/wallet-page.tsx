/*
 * Draws the wallet page: the total, its three parts, the money actions, the facts on withdrawal
 * and the history. The wallet and the rate come from the parent, while the bonus state and the
 * payouts are loaded here, so each block fills in at its own time and shows "…" until then. The
 * choice between roubles and coins is shared with `ShowRubToggle` through `useShowRub`. Cashier
 * and transfer are only asked for through callbacks.
 */
import type { CasinoBonusState } from "@contract/casino.ts"
import type { PayoutsReply, WalletRecord } from "@contract/wallet.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Icon, LoadError } from "@/core/ui/kit.ts"
import { HistoryPanel } from "@/screens.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { COIN, fmtCoin, fmtMoney, fmtRub, fmtVlm } from "@/wallet/shared/money.ts"
import { useShowRub } from "@/wallet/shared/use-wallet.ts"
import css from "../cabinet/cabinet.module.css"
import { CabinetTabs } from "../cabinet/cabinet-tabs.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { CasinoLink } from "../context.tsx"
import type { CashierTab } from "./cashier.tsx"
import { partsOf } from "./money-parts.ts"
import { ShowRubToggle } from "./show-rub-toggle.tsx"

interface Props {
  wallet: WalletRecord | null
  error: string
  onRetry: () => void
  rubPerUsdt: number | null
  onCashier: (tab: CashierTab) => void
  onSend: () => void
  p2pNew: number
}

/**
 * Kept outside the component so that both loads get the same object on every render.
 */
const ON = { on: ["vlm:updated"] }

export function CasinoWalletPage(props: Props) {
  const { wallet, error, onRetry, rubPerUsdt, onCashier, onSend, p2pNew } = props
  const [wantsRub] = useShowRub()
  // The player's wish for roubles counts only once a rate is known; until then sums stay in coins.
  // The null check also lets TypeScript treat the rate as a number wherever `inRub` holds.
  const inRub = wantsRub && rubPerUsdt !== null
  const bonus = useLoad((signal) => api<CasinoBonusState>("/api/casino/bonus", { signal }), [], ON)
  const payouts = useLoad((signal) => api<PayoutsReply>("/api/vlm/payouts", { signal }), [], ON)
  // Stays without a value until the payouts have loaded; a sum that can't be read as a number then
  // counts as 0. The fact below shows the smaller of this and the balance: with a balance of 25
  // and 40 withdrawable it is 25.
  const withdrawable = payouts.data && (Number(payouts.data.withdrawable) || 0)
  // Null stands for a wallet that hasn't loaded, whereas a loaded wallet without a VLM entry holds
  // 0. The dots and the zero on the page depend on that difference.
  const balance = wallet ? (wallet.balances.VLM ?? 0) : null

  // At a rate of 90 a part of 12 is passed on as 1080 roubles, or as plain 12 when coins are
  // shown.
  const short = (sum: number | null) => (sum === null ? "…" : inRub ? fmtRub(sum * rubPerUsdt) : fmtVlm(sum))
  // Withdrawal facts stay in USDT whichever currency is chosen.
  const usdt = (sum: number | undefined) => (sum === undefined ? "…" : `${fmtVlm(sum)} USDT`)
  const rate = rubPerUsdt && fmtVlm(rubPerUsdt)
  // Gives the balance in the currency that the large figure above doesn't use. Without a rate only
  // the fixed part, one coin to one USDT, remains.
  const worth = inRub
    ? `= ${balance === null ? "…" : fmtCoin(balance)} · 1 USDT ≈ ${rate} ₽ по курсу Rapira`
    : `1 ${COIN} = 1 USDT${rubPerUsdt ? ` ≈ ${rate} ₽ · всего ≈ ${balance === null ? "…" : fmtRub(balance * rubPerUsdt)}` : ""}`
  // Both are undefined without a wallet. Further down, a minimum of 0 or none falls back to 10,
  // but a fee of 0 is kept and only a missing one becomes 0.5.
  const { payout, frozen } = wallet ?? {}
  return (
    <>
      <CabinetTabs active="wallet" p2pNew={p2pNew} />
      {!wallet && error && <LoadError error={error} onRetry={onRetry} />}
      <section className={css.balance}>
        <header>
          <small>Баланс · {inRub ? "в рублях" : COIN}</small>
          <ShowRubToggle rub={rubPerUsdt} />
        </header>
        <b>{balance === null ? "…" : fmtMoney(balance, rubPerUsdt, wantsRub)}</b>
        <p>{worth}</p>
        <dl className={css.parts}>
          {partsOf(balance, bonus.data ?? (bonus.error ? null : undefined)).map(({ label, sum, note }) => (
            <div key={label} className={css.part}>
              <dt>{label}</dt>
              <dd>{short(sum)}</dd>
              <small>{note}</small>
            </div>
          ))}
        </dl>
        <div className={css.actions}>
          <button type="button" className="btn amber" onClick={() => onCashier("deposit")}>
            <Icon name="plus" size={18} /> Пополнить
          </button>
          <button type="button" className="btn ghost" onClick={() => onCashier("withdraw")}>
            <Icon name="arrowUp" size={18} /> Вывести
          </button>
          <button type="button" className="btn ghost" onClick={onSend}>
            <Icon name="send" size={18} /> Перевести
          </button>
          <CasinoLink href="#/p2p" className="btn ghost">
            <Icon name="exchange" size={18} /> P2P-обмен
          </CasinoLink>
        </div>
      </section>
      <div className={css.box}>
        <Facts
          of={[
            {
              label: "Доступно к выводу в USDT",
              value: usdt(withdrawable === undefined || balance === null ? undefined : Math.min(balance, withdrawable)),
            },
            { label: "Минимальный вывод", value: usdt(wallet ? payout?.min || 10 : undefined) },
            { label: "Комиссия сети за вывод", value: usdt(wallet ? (payout?.fee ?? 0.5) : undefined) },
            { label: "Заморожено в сделках P2P", value: wallet ? fmtCoin(frozen ?? 0) : "…" },
          ]}
        />
      </div>
      <section>
        <SectionHead title="История операций" icon="history" />
        <HistoryPanel inRub={inRub} rub={rubPerUsdt} />
      </section>
    </>
  )
}
