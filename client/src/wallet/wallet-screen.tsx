import type { WalletRecord } from "@contract/wallet.ts"
import { useRef, useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { raise } from "@/core/base/window-events.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { IconBtn, Screen, Segments, Sheet, Waiting } from "@/core/ui/kit.ts"
import { DepositSheet, P2PDesk } from "@/screens.ts"
import { HistoryPanel } from "./history-panel.tsx"
import { SendSheet } from "./send-sheet.tsx"
import { COIN, fmtCoin, fmtRub, fmtVlm } from "./shared/money.ts"
import { useWallet } from "./shared/use-wallet.ts"
import css from "./wallet-screen.module.css"
import { WithdrawSheet } from "./withdraw-form.tsx"

const HIDE_BALANCE = "vm_hide_bal"
const HIDDEN = "• • • •"

type OpenSheet = "send" | "deposit" | "withdraw" | "info"

interface Props {
  /** The desk's tab to open at once: "buy", "sell" or "deals". */
  initialP2P?: string | null
  initialDeal?: number | null
  /** Deals with something new. */
  p2pNew?: number
}

export function WalletScreen({ initialP2P = null, initialDeal = null, p2pNew = 0 }: Props) {
  const name = useApp(({ user }) => user.display_name)
  const { wallet, rubPerUsdt, reload, err } = useWallet()
  const [tab, setTab] = useState<"history" | "p2p">(initialP2P ? "p2p" : "history")
  const [deskTab, setDeskTab] = useState(initialP2P ?? "buy")
  const [deal, setDeal] = useState(initialDeal)
  const [sheet, setSheet] = useState<OpenSheet | null>(null)
  const [hidden, setHidden] = useState(() => readKey(HIDE_BALANCE) === "1")

  const tabs = useRef<HTMLDivElement>(null)
  const isDeskWanted = useRef(initialP2P !== null)
  /** Scrolls to the exchange: whoever asked for it would see little of it below the balance. */
  const bringDesk = () => {
    if (isDeskWanted.current) tabs.current?.scrollIntoView({ behavior: "smooth" })
    isDeskWanted.current = false
  }
  const openP2P = (side = "buy") => {
    raise("vm:elsewhere")
    isDeskWanted.current = true
    // Otherwise the new desk would open the deal that was asked for before.
    setDeal(null)
    setDeskTab(side)
    setTab("p2p")
    if (tab === "p2p" && deskTab === side) bringDesk()
  }
  const showTab = (next: typeof tab) => {
    raise("vm:elsewhere")
    if (next === "p2p" && tab !== "p2p" && p2pNew > 0) setDeskTab("deals")
    setTab(next)
  }
  const hide = () => {
    setHidden(!hidden)
    writeKey(HIDE_BALANCE, hidden ? "0" : "1")
  }
  const onClose = () => setSheet(null)
  const p2pLabel = (
    <span className={css.news}>
      P2P
      {p2pNew > 0 && <span className="badge">{p2pNew}</span>}
    </span>
  )

  return (
    <Screen
      className="static"
      bodyClass="pad nav"
      title="Кошелёк"
      subtitle={name}
      right={
        <>
          <IconBtn name={hidden ? "eyeOff" : "eye"} title="Скрыть баланс" aria-pressed={hidden} onClick={hide} />
          <IconBtn name="refresh" title="Обновить" onClick={() => void reload()} />
        </>
      }
    >
      {!wallet && <Waiting error={err} onRetry={reload} />}
      {wallet && (
        <div className={css.wallet}>
          {err && <p className="error">{err}</p>}
          <Balance wallet={wallet} rubPerUsdt={rubPerUsdt} hidden={hidden} onInfo={() => setSheet("info")} />
          <div className={css.actions}>
            <Action icon="plus" label="Пополнить" onClick={() => setSheet("deposit")} />
            <Action icon="arrowUp" label="Вывести" onClick={() => setSheet("withdraw")} />
            <Action icon="send" label="Перевести" onClick={() => setSheet("send")} />
            <Action icon="exchange" label="P2P" badge={p2pNew} onClick={() => openP2P(p2pNew > 0 ? "deals" : "buy")} />
          </div>
          <div ref={tabs} className={css.tabs}>
            <Segments
              label="Раздел кошелька"
              choices={[
                { key: "history", label: "История" },
                { key: "p2p", label: p2pLabel },
              ]}
              value={tab}
              onChange={showTab}
            />
          </div>
          {tab === "p2p" ? (
            <P2PDesk
              key={deskTab}
              wallet={wallet}
              onChanged={reload}
              initialTab={deskTab}
              initialDeal={deal}
              onDealClosed={() => setDeal(null)}
              onLoaded={bringDesk}
            />
          ) : (
            <HistoryPanel />
          )}
        </div>
      )}

      {sheet === "send" && <SendSheet open onClose={onClose} wallet={wallet} />}
      {sheet === "withdraw" && <WithdrawSheet open onClose={onClose} wallet={wallet} onDone={reload} onRub={openP2P} />}
      {sheet === "deposit" && <DepositSheet open onClose={onClose} wallet={wallet} onRub={openP2P} />}
      <AboutCoin open={sheet === "info"} onClose={onClose} />
    </Screen>
  )
}

interface BalanceProps {
  wallet: WalletRecord
  rubPerUsdt: number | null
  hidden: boolean
  onInfo: () => void
}

function Balance({ wallet, rubPerUsdt, hidden, onInfo }: BalanceProps) {
  const balance = wallet.balances.VLM ?? 0
  const shown = (text: string) => (hidden ? HIDDEN : text)
  const [estimate, sign] = rubPerUsdt ? [fmtRub(balance * rubPerUsdt).slice(0, -2), "₽"] : [fmtVlm(balance), "$"]
  return (
    <section className={css.balance}>
      <div className={css.label}>
        Баланс
        {wallet.premium && <span className="chip amber">⭐ Premium</span>}
      </div>
      <div className={css.sum}>
        <b>{shown(fmtVlm(balance))}</b> <span className={css.unit}>{COIN}</span>
      </div>
      <div className={css.estimate}>
        ≈ {shown(estimate)} {sign}
      </div>
      <div className={css.rate}>
        1 {COIN} = 1 USDT{rubPerUsdt && ` ≈ ${fmtVlm(rubPerUsdt)} ₽`}
        <IconBtn name="info" size={16} aria-label={`Что такое ${COIN}`} onClick={onInfo} />
      </div>
      {wallet.frozen > 0 && (
        <div className={css.frozen}>
          <span>Заморожено в сделках P2P</span>
          <b>
            {shown(fmtVlm(wallet.frozen))} {COIN}
          </b>
        </div>
      )}
    </section>
  )
}

interface ActionProps {
  icon: IconName
  label: string
  badge?: number
  onClick: () => void
}

function Action({ icon, label, badge = 0, onClick }: ActionProps) {
  return (
    <button type="button" className={icon === "exchange" ? css.marked : undefined} onClick={onClick}>
      <span className={css.icon}>
        <Icon name={icon} size={24} />
        {badge > 0 && <span className="badge">{badge}</span>}
      </span>
      {label}
    </button>
  )
}

function AboutCoin({ open, onClose }: { open: boolean; onClose: () => void }) {
  return (
    <Sheet open={open} onClose={onClose} title={COIN}>
      <div className="card">
        <h2>{fmtCoin(1)} = 1 USDT</h2>
        <p>
          {COIN} появляется в кошельке, только когда на кошелёк Vellomirk приходят настоящие USDT, и исчезает, когда их
          выводят. Поэтому цена не меняется.
        </p>
      </div>
      <div className="card">
        <h2>Рубли</h2>
        <p>
          Рублёвая цена считается по курсу биржи Rapira. Купить и продать {COIN} за рубли можно в P2P: у каждого
          продавца свой процент.
        </p>
      </div>
    </Sheet>
  )
}
