import type { WalletTx } from "@contract/wallet.ts"
import { memo, useState } from "react"
import { formatListTime } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { Empty, Row, Segments, Waiting } from "@/core/ui/kit.ts"
import { COIN } from "./shared/money.ts"
import { useWalletHistory } from "./shared/use-wallet.ts"
import { TxIcon } from "./tx-icon.tsx"
import { txDetails, txIcon, txSum, txTitle } from "./tx-texts.ts"
import css from "./wallet.module.css"

const HISTORY_FILTERS = [
  { key: "all", label: "Все" },
  { key: "in", label: "Пополнения" },
  { key: "out", label: "Траты" },
] as const
type Filter = (typeof HISTORY_FILTERS)[number]["key"]

const HISTORY_EMPTY_TEXTS: Record<Filter, [title: string, text: string]> = {
  all: ["Операций пока нет", `Пополните кошелёк USDT или купите ${COIN} за рубли в P2P.`],
  in: ["Пополнений пока нет", "Здесь будут пополнения, входящие переводы, выигрыши и другие зачисления."],
  out: ["Трат пока нет", "Здесь будут покупки, исходящие переводы, выводы, ставки и другие списания."],
}

interface Props {
  /** Sums are shown in roubles, where a rate is known. */
  inRub?: boolean
  /** Roubles for one USDT. */
  rub?: number | null
}

export function HistoryPanel({ inRub = false, rub }: Props) {
  const [filter, setFilter] = useState<Filter>("all")
  const { items, error, more, hasMore, reload } = useWalletHistory(filter === "all" ? null : filter)
  const [showMore, loading] = useAction(more)
  const [title, text] = HISTORY_EMPTY_TEXTS[filter]
  return (
    <div className={css.history}>
      <Segments label="Какие операции" choices={HISTORY_FILTERS} value={filter} onChange={setFilter} />
      {!items || (error && items.length === 0) ? (
        <Waiting error={items && error} onRetry={reload} />
      ) : items.length === 0 ? (
        <Empty icon="wallet" title={title} text={text} />
      ) : (
        <div className="list">
          {items.map((tx) => (
            <TxRow key={tx.id} tx={tx} inRub={inRub} rub={rub} />
          ))}
        </div>
      )}
      {hasMore && (
        <button type="button" className="btn ghost block" disabled={loading} onClick={() => void showMore()}>
          {loading ? "Загружаем…" : "Показать ещё"}
        </button>
      )}
    </div>
  )
}

/** With thousands of rows, drawing them anew for each page that is added would take seconds. */
const TxRow = memo(function TxRow({ tx, ...view }: Props & { tx: WalletTx }) {
  useToday()
  const { sum, unit, small } = txSum(tx, view)
  const isOff = tx.status === "failed" || tx.status === "cancelled"
  return (
    <Row
      left={<TxIcon {...txIcon(tx)} />}
      title={<span className={css.clamp}>{txTitle(tx)}</span>}
      sub={[txDetails(tx), formatListTime(tx.created_at)].filter(Boolean).join(" · ")}
      right={
        <span className={css.amount}>
          <b className={isOff ? css.off : tx.direction === "in" ? css.enough : undefined}>
            {sum} <small>{unit}</small>
          </b>
          {small && <small>{small}</small>}
        </span>
      }
    />
  )
})
