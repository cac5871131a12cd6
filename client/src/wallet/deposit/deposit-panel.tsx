import type { WalletRecord } from "@contract/wallet.ts"
import { useState } from "react"
import { Segments, Waiting } from "@/core/ui/kit.ts"
import { Unasked } from "@/core/ui/unasked.tsx"
import { DepositBonusToggle } from "@/screens.ts"
import { COIN, fmtCoin, upToCents } from "../shared/money.ts"
import css from "./deposit.module.css"
import { RubDepositList } from "./rub-deposit-list.tsx"
import { TonDeposit } from "./ton-deposit.tsx"

export interface DepositPanelProps {
  open?: boolean
  onClose: () => void
  wallet: WalletRecord | null
  /** Why there is no wallet, and what loads it again. */
  walletError?: string
  onRetry?: () => void
  /** Opens the exchange on that side. */
  onRub: (side: "buy") => void
  /** What the balance lacks, in USDT VLM. */
  need?: number
}

/** Every way to top up that the wallet offers. */
export function DepositPanel(props: DepositPanelProps) {
  const { open = true, wallet, walletError, onRetry } = props
  if (!wallet) return <Waiting error={walletError} onRetry={onRetry} />
  // The key resets what was chosen with each opening.
  return <Ways key={`${open} ${wallet.ton_deposit}`} {...props} wallet={wallet} />
}

const methodsOf = ({ rub_methods, card_deposit }: WalletRecord) =>
  rub_methods ?? (card_deposit ? [{ key: "cardpay", title: "карта" }] : [])

function Ways({ wallet, need = 0, onClose, onRub }: DepositPanelProps & { wallet: WalletRecord }) {
  const hasTon = wallet.ton_deposit
  const [way, setWay] = useState<"ton" | "rub">(hasTon ? "ton" : "rub")
  const methods = methodsOf(wallet)
  return (
    <div className={css.panel}>
      {need > 0 && (
        <p className="notice">
          Не хватает <b>{fmtCoin(upToCents(need))}</b>. Пополните кошелёк USDT в сети TON или купите монеты за рубли.
        </p>
      )}
      {/* Most people are offered no bonus: nobody waits for one, or hears that it failed to load. */}
      <Unasked>
        <DepositBonusToggle />
      </Unasked>
      <Segments
        label="Чем пополнить"
        choices={[...(hasTon ? [{ key: "ton", label: "USDT (TON)" } as const] : []), { key: "rub", label: "За рубли" }]}
        value={way}
        onChange={setWay}
      />
      {way === "ton" ? (
        <TonDeposit />
      ) : (
        <>
          {methods.length > 0 && <RubDepositList need={need} methods={methods} />}
          <section className="card">
            <h2>{methods.length > 0 ? "Или купить у продавца в P2P" : `Купить ${COIN} за рубли`}</h2>
            <p>
              В P2P вы выбираете продавца, видите его процент и условия, переводите рубли на его карту или по СБП.
              Монеты продавца заморожены до вашей оплаты — после подтверждения они приходят на баланс.
            </p>
            <button
              type="button"
              className="btn ghost"
              onClick={() => {
                onClose()
                onRub("buy")
              }}
            >
              Открыть P2P
            </button>
          </section>
        </>
      )}
    </div>
  )
}
