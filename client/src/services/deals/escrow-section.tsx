import type { DealSummary, EscrowSummary } from "@contract/deals.ts"
import { useState } from "react"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { raise } from "@/core/base/window-events.ts"
import { useLongList } from "@/core/hooks/use-long-list.tsx"
import { useApp } from "@/core/session/use-app.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Empty, Icon, useToast, Waiting } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { DealProgress, OtherSide, StatusChip } from "./deal-bits.tsx"
import { DealCreateSheet } from "./deal-create-sheet.tsx"
import { DealView } from "./deal-view.tsx"
import css from "./escrow-section.module.css"
import { useDeals } from "./use-deals.ts"

/** The guarantor's page: the person's deals, and the way to a new one. */
export function EscrowSection({ initialDeal }: { initialDeal: number | null }) {
  const { data, error, reload } = useDeals()
  const [deals, more] = useLongList(data?.deals)
  const { wallet } = useWallet()
  const username = useApp(({ user }) => user.username)
  const toast = useToast()
  const [isCreating, setCreating] = useState(false)
  const [opened, setOpened] = useState(initialDeal)
  const link = `${SITE_ORIGIN}/p/escrow/new?seller=@${username}`

  return (
    <>
      {data ? (
        <>
          <div className="card">
            <b>
              <Icon name="shield" size={20} /> Гарант
            </b>
            <p>
              Покупатель резервирует USDT VLM, продавец получает их после подтверждения. Этапы, передача ключей и
              доступов, чек-лист приёмки, спор с арбитром.
            </p>
            <button type="button" className="btn primary block" onClick={() => setCreating(true)}>
              Новая сделка
            </button>
            <p>{termsOf(data, wallet?.premium === true)}</p>
          </div>
          <p className="hint">Сделку с собеседником удобнее открыть прямо из чата: «+» → Гарант.</p>
          <div className={css.links}>
            <button
              type="button"
              className="btn ghost sm"
              onClick={() => void copyAndTell(toast, link, "Ссылка скопирована")}
            >
              Моя ссылка для покупателей
            </button>
            <button type="button" className="btn ghost sm" onClick={() => raise("vm:open-rules", "escrow")}>
              Правила Гаранта
            </button>
          </div>
          {data.deals.length === 0 ? (
            <Empty
              icon="shield"
              title="Сделок пока нет"
              text="Создайте сделку, если покупаете что-то у другого пользователя."
            />
          ) : (
            <ul className={css.deals}>
              {deals.map((deal) => (
                <li key={deal.id}>
                  <DealRow deal={deal} onOpen={() => setOpened(deal.id)} />
                </li>
              ))}
              {more}
            </ul>
          )}
        </>
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
      <DealCreateSheet open={isCreating} onClose={() => setCreating(false)} onCreated={() => void reload()} />
      <DealView id={opened} onClose={() => setOpened(null)} onChanged={() => void reload()} />
    </>
  )
}

function termsOf(fees: EscrowSummary, premium: boolean): string {
  const { fee_bps = 100, min_fee_vlm = 1, premium_discount_pct: discount = 0, accept_hours, auto_release_hours } = fees
  return [
    `Комиссия ${fee_bps / 100}% (не меньше ${fmtCoin(min_fee_vlm)})`,
    premium && discount > 0 && `Premium: −${discount}%`,
    `принять за ${accept_hours} ч`,
    `автовыплата через ${auto_release_hours} ч после «выполнено»`,
  ]
    .filter(Boolean)
    .join(" · ")
}

function DealRow({ deal, onOpen }: { deal: DealSummary; onOpen: () => void }) {
  const { id, title, amount, status, role, buyer, seller, dispute_note } = deal
  const isBuyer = role === "buyer"
  return (
    <button type="button" className={css.deal} onClick={onOpen}>
      <b>
        #{id} · {title}
      </b>
      <OtherSide side={isBuyer ? seller : buyer} isSeller={isBuyer} />
      <span className={css.sum}>
        {fmtCoin(amount)}
        <StatusChip status={status} />
      </span>
      <DealProgress status={status} />
      {dispute_note && <span className={css.dispute}>Спор: {dispute_note}</span>}
    </button>
  )
}
