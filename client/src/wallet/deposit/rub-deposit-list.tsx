import type { RubDeposit, RubDepositsReply } from "@contract/deposits.ts"
import type { RubMethod } from "@contract/wallet.ts"
import { useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Chevron, LoadError, Row } from "@/core/ui/kit.ts"
import { fmtCoin, fmtRubExact } from "../shared/money.ts"
import { CardDeposit } from "./card-deposit.tsx"
import css from "./deposit.module.css"
import { Busy } from "./deposit-card.tsx"
import type { DepositFormProps } from "./new-deposit.tsx"
import { CARD, depositStatusText, isDepositActive, limitsText, methodLabel, methodOrFallback } from "./rub-deposit.ts"
import { SbpDeposit } from "./sbp-deposit.tsx"

const LIST_MS = 8000
const PAST_SHOWN = 5

/** The list, a new request, or one of those in the list. */
type Selected = undefined | null | { method: string } | { id: number }

/** Top-ups with roubles: what is under way, and the ways to begin another. */
export function RubDepositList({ need, methods }: { need: number; methods: RubMethod[] }) {
  /** Undefined until the first answer. */
  const [selected, setSelected] = useState<Selected>()
  const { data, error, reload } = useLoad((signal) => api<RubDepositsReply>("/api/vlm/deposit/rub", { signal }), [], {
    on: ["vlm:updated"],
    every: LIST_MS,
  })
  if (data && selected === undefined) {
    const [only, ...others] = methods
    // Nothing to choose from.
    const isPlain = only && others.length === 0 && !data.deposits.some(isDepositActive)
    setSelected(isPlain ? { method: only.key } : null)
  }
  if (!data) {
    return error ? (
      <LoadError error={error} onRetry={reload} />
    ) : (
      <section className="card">
        <Busy>Загружаем заявки…</Busy>
      </section>
    )
  }
  const { deposits } = data
  const back = () => setSelected(null)
  const frame = { methods, need, onChange: () => void reload() }
  if (selected && "method" in selected) {
    const { method } = selected
    const hasList = deposits.length > 0 || methods.length > 1
    return <DepositMethodForm key={method} method={method} onBack={hasList ? back : undefined} {...frame} />
  }
  const dep = selected && deposits.find(({ id }) => id === selected.id)
  if (dep) return <DepositMethodForm key={dep.id} method={dep.method} initialDep={dep} onBack={back} {...frame} />
  return <Requests reply={data} methods={methods} onSelect={setSelected} />
}

interface DepositMethodFormProps extends DepositFormProps {
  methods: RubMethod[]
  method: string
}

function DepositMethodForm({ methods, method, ...rest }: DepositMethodFormProps) {
  return method === CARD ? (
    <CardDeposit {...rest} />
  ) : (
    <SbpDeposit method={methodOrFallback(methods, method)} {...rest} />
  )
}

const nameOf = ({ id, method, title, rub }: RubDeposit) =>
  [`№${id}`, method !== CARD && title?.replace("Пополнение по ", ""), fmtRubExact(rub)].filter(Boolean).join(" · ")

interface RequestsProps {
  reply: RubDepositsReply
  methods: RubMethod[]
  onSelect: (selected: Selected) => void
}

function Requests({ reply, methods, onSelect }: RequestsProps) {
  const { deposits, open = 0, max_open } = reply
  const active = deposits.filter(isDepositActive)
  const past = deposits.filter((deposit) => !isDepositActive(deposit)).slice(0, PAST_SHOWN)
  return (
    <section className="card">
      <h2>Пополнение рублями</h2>
      {active.length > 0 && (
        <>
          <p>Активные заявки — откройте, чтобы продолжить или посмотреть статус:</p>
          <div className={cls("list", css.active)}>
            {active.map((deposit) => (
              <Row
                key={deposit.id}
                title={`${nameOf(deposit)} → ${fmtCoin(deposit.vlm)}`}
                sub={<span className={css.waits}>{depositStatusText(deposit)}</span>}
                right={<Chevron />}
                onClick={() => onSelect({ id: deposit.id })}
              />
            ))}
          </div>
        </>
      )}
      {!max_open || open < max_open ? (
        methods.map((method, index) => (
          <button
            key={method.key}
            type="button"
            className={cls("btn", css.method, index === 0 && "primary")}
            onClick={() => onSelect({ method: method.key })}
          >
            {methodLabel(method)}
            <small>{limitsText(method)}</small>
          </button>
        ))
      ) : (
        <p>
          Одновременно можно вести не больше {max_open} заявок — завершите активные или дождитесь, пока они истекут.
        </p>
      )}
      {past.length > 0 && (
        <>
          <p>За последние сутки:</p>
          <ul className={css.past}>
            {past.map((deposit) => (
              <li key={deposit.id}>
                №{deposit.id} · {fmtRubExact(deposit.rub)}
                <span className={deposit.status === "paid" ? css.good : undefined}>{depositStatusText(deposit)}</span>
              </li>
            ))}
          </ul>
        </>
      )}
    </section>
  )
}
