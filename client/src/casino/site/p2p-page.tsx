/*
 * Wraps the exchange desk in the casino's cabinet: tabs on top, a short explanation in three
 * steps, then the desk itself. The desk needs a wallet, so until there is one `Waiting` takes its
 * place and shows the error with a way to retry. The tabs and the explanation don't wait for it.
 */
import type { WalletRecord } from "@contract/wallet.ts"
import { useState } from "react"
import { Icon, Waiting } from "@/core/ui/kit.ts"
import { P2PDesk } from "@/screens.ts"
import css from "../cabinet/cabinet.module.css"
import { CabinetTabs } from "../cabinet/cabinet-tabs.tsx"

/**
 * The titles serve as React keys, so no two may be equal. `as const` keeps the icon names as
 * literals, not plain strings.
 */
const P2P_STEPS = [
  { icon: "users", title: "Выберите продавца", text: "Курс, лимиты и способы оплаты задаёт сам продавец." },
  { icon: "shield", title: "Монеты на гаранте", text: "USDT VLM продавца замораживаются до конца сделки." },
  { icon: "coin", title: "Получите USDT VLM", text: "Продавец подтверждает оплату — монеты приходят на кошелёк." },
] as const

interface Props {
  wallet: WalletRecord | null
  error: string
  onRetry: () => void
  onChanged: () => void
  /** Read once, as the deal: others need a new page. */
  initialTab?: string
  /**
   * Undefined and null both mean that no deal is to be opened.
   */
  initialDeal?: number | null
  p2pNew?: number
}

export function CasinoP2PPage(props: Props) {
  const { wallet, error, onRetry, onChanged, initialTab = "buy", initialDeal = null, p2pNew = 0 } = props
  // Starts from the prop and ignores later changes to it. Closing the deal sets null, so the desk
  // is no longer handed a deal that the player has left.
  const [deal, setDeal] = useState(initialDeal)
  return (
    <>
      <CabinetTabs active="p2p" p2pNew={p2pNew} />
      <header className={css.exchange}>
        <small>P2P-обмен</small>
        <h1>USDT VLM напрямую от игроков</h1>
        <p>
          Покупайте и продавайте USDT VLM за рубли — по курсу и способам оплаты, которые выставляют сами продавцы.
          Монеты продавца заморожены до вашей оплаты.
        </p>
        <ol className={css.steps}>
          {P2P_STEPS.map(({ icon, title, text }) => (
            <li key={title}>
              <Icon name={icon} size={22} />
              <div>
                <b>{title}</b>
                <p>{text}</p>
              </div>
            </li>
          ))}
        </ol>
      </header>
      {wallet ? (
        <div className={css.desk}>
          <P2PDesk
            wallet={wallet}
            onChanged={onChanged}
            initialTab={initialTab}
            initialDeal={deal}
            onDealClosed={() => setDeal(null)}
          />
        </div>
      ) : (
        <Waiting error={error} onRetry={onRetry} />
      )}
    </>
  )
}
