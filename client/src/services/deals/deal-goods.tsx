import type { DealSecretReply, EscrowDeal } from "@contract/deals.ts"
import { useEffect, useState } from "react"
import { copyToClipboard } from "@/core/base/clipboard.ts"
import { formatWhen } from "@/core/base/dates.ts"
import { askBeforeLoss } from "@/core/base/unsent.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./deal.module.css"
import type { DealAct } from "./use-deal-act.ts"

interface Props {
  deal: EscrowDeal
  busy: boolean
  act: DealAct
}

/** Goods that are typed and not sent yet, by deal. They are passwords: nothing of them is stored. */
const typedGoods = new Map<number, string>()
onAccountWipe(() => typedGoods.clear())
askBeforeLoss(() => typedGoods.size > 0)

/** Empty: the seller has written none. */
export const writtenGoods = (dealId: number) => typedGoods.get(dealId)?.trim() ?? ""

/** A key, a password or the like that the deal is about. */
export function DealGoods({ deal, busy, act }: Props) {
  const { id, role, status, milestones = [], has_secret, secret_revealed_at } = deal
  const canGive = !has_secret && milestones.length === 0 && (status === "funded" || status === "accepted")
  useEffect(() => {
    // The deal went on without them: nobody has to be asked before they are lost.
    if (!canGive) typedGoods.delete(id)
  }, [canGive, id])
  if (role !== "seller") return has_secret ? <Received deal={deal} /> : null
  if (has_secret) {
    const opened = secret_revealed_at
      ? `покупатель открыл его ${formatWhen(secret_revealed_at)}`
      : "покупатель ещё не открывал"
    return <p className={css.goods}>🔑 Товар передан, {opened}</p>
  }
  return canGive ? <Give deal={deal} busy={busy} act={act} /> : null
}

function Give({ deal, busy, act }: Props) {
  const { id, secret_dispute_hours } = deal
  const [text, setText] = useState(() => typedGoods.get(id) ?? "")
  const type = (next: string) => {
    if (next) typedGoods.set(id, next)
    else typedGoods.delete(id)
    setText(next)
  }
  const give = async () => {
    if (await act(`/api/deals/${id}/secret`, { secret: text.trim() })) typedGoods.delete(id)
  }
  return (
    <section className={css.goods}>
      <h4>🔑 Цифровой товар — передать через гаранта</h4>
      <textarea
        className="input"
        rows={2}
        value={text}
        maxLength={4000}
        aria-label="Цифровой товар"
        placeholder={`Логин/пароль, ключ, ссылка… Покупатель увидит это сразу, у него будет ${secret_dispute_hours || 24} ч на проверку и спор`}
        {...VERBATIM}
        onChange={({ target }) => type(target.value)}
      />
      <button
        type="button"
        className="btn primary"
        disabled={busy || text.trim().length < 3}
        onClick={() => void give()}
      >
        Передать и отметить «Выполнено»
      </button>
    </section>
  )
}

function Received({ deal: { id, secret_revealed_at } }: { deal: EscrowDeal }) {
  const toast = useToast()
  const [secret, setSecret] = useState<string>()
  const [show, busy] = useAction(async () => {
    setSecret((await api<DealSecretReply>(`/api/deals/${id}/secret`)).secret)
  })
  const copy = async () => {
    if (await copyToClipboard(secret)) toast("Скопировано", "success")
  }
  return (
    <section className={css.goods}>
      <h4>
        🔑 Переданный товар
        {secret_revealed_at && ` · открыт ${formatWhen(secret_revealed_at)}`}
      </h4>
      {secret === undefined ? (
        <button type="button" className="btn primary" disabled={busy} onClick={() => void show()}>
          Показать
        </button>
      ) : (
        <button type="button" className={css.secret} onClick={() => void copy()}>
          <code>{secret}</code>
          <small>нажмите, чтобы скопировать</small>
        </button>
      )}
    </section>
  )
}
