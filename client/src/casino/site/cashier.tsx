import type { WalletRecord } from "@contract/wallet.ts"
import { useState } from "react"
import { Backdrop } from "@/core/ui/backdrop.tsx"
import { cls } from "@/core/ui/cls.ts"
import { Icon, IconBtn, Modal, Segments, Waiting } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import { DepositPanel, HistoryPanel, WithdrawForm } from "@/screens.ts"
import { fmtMoney } from "@/wallet/shared/money.ts"
import { useShowRub } from "@/wallet/shared/use-wallet.ts"
import css from "./cashier.module.css"
import { ShowRubToggle } from "./show-rub-toggle.tsx"

const CASHIER_TABS = [
  { key: "deposit", label: "Пополнить" },
  { key: "withdraw", label: "Вывести" },
  { key: "history", label: "История" },
] as const
export type CashierTab = (typeof CASHIER_TABS)[number]["key"]

interface Props {
  tab?: CashierTab
  /** What the balance lacks, in USDT VLM. */
  need?: number
  wallet: WalletRecord | null
  /** Why there is no wallet, and what loads it again. */
  error: string
  onRetry: () => void
  onClose: () => void
  /** Opens the exchange on that side. */
  onRub: (side: string) => void
  onDone: () => void
}

/** Money in, money out and what was: over whatever page the player is on. */
export function CashierModal({ tab: first = "deposit", need = 0, wallet, error, onRetry, ...on }: Props) {
  const { onClose, onRub, onDone } = on
  const [tab, setTab] = useState<CashierTab>(first)
  const [inRub] = useShowRub()
  // Above whatever is open: a game fills the whole window, and can ask for money as well.
  const [level] = useState(() => levelAbove(LEVELS.sheet))
  const rate = wallet?.rub_per_usdt || null
  return (
    <Backdrop className={css.backdrop} style={{ zIndex: level }} onPress={onClose}>
      <Modal label="Касса" level={level} className={cls("floating", css.cashier)} onClose={onClose}>
        <header>
          <div>
            <h2>Касса</h2>
            <p>
              <Icon name="coin" size={16} /> Баланс · {wallet ? fmtMoney(wallet.balances.VLM, rate, inRub) : "…"}
            </p>
          </div>
          <ShowRubToggle rub={rate} />
          <IconBtn name="close" size={20} title="Закрыть кассу" wayBack onClick={onClose} />
        </header>
        <Segments label="Что сделать" choices={CASHIER_TABS} value={tab} onChange={setTab} />
        <div className={css.body}>
          {tab === "history" ? (
            <HistoryPanel inRub={inRub} rub={rate} />
          ) : !wallet ? (
            <Waiting error={error} onRetry={onRetry} />
          ) : tab === "deposit" ? (
            <DepositPanel wallet={wallet} need={need} onClose={onClose} onRub={onRub} />
          ) : (
            <WithdrawForm wallet={wallet} onClose={onClose} onRub={onRub} onDone={onDone} />
          )}
        </div>
        <footer>
          1 USDT VLM = 1 USDT<span> · данные карт не хранятся на сайте</span>
        </footer>
      </Modal>
    </Backdrop>
  )
}
