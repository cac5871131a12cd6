import type { DealReply, DealRequest, DealTemplate, DealTemplates, EscrowDeal } from "@contract/deals.ts"
import type { User } from "@contract/user.ts"
import type { Recipient } from "@contract/wallet.ts"
import { useLayoutEffect } from "react"
import { useFormDraft } from "@/conversation/shared/use-form-draft.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, Field, Icon, Row, Sheet, Toggle, useToast } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { fmtVlm, fromMillionths, lackingOf, millionths, typedSum } from "@/wallet/shared/money.ts"
import { needVlm } from "@/wallet/shared/need-vlm.ts"
import { isUnanswered, lookAgain, payOnce } from "@/wallet/shared/pay.ts"
import { PayForm } from "@/wallet/shared/pay-form.tsx"
import { SumField } from "@/wallet/shared/sum-field.tsx"
import { Unanswered } from "@/wallet/shared/unanswered.tsx"
import { useRecipient } from "@/wallet/shared/use-recipient.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { dealFee } from "../shared/deal-fee.ts"
import { DealReputation } from "./deal-bits.tsx"
import css from "./deal-create.module.css"
import { DealStages, FIRST_STAGES, type Stage } from "./deal-stages.tsx"
import { AMOUNT_DIGITS, fmtDealAmount, parseDealAmount } from "./deal-status.ts"

interface Props {
  open: boolean
  onClose: () => void
  /** The seller; without one the person names them. */
  peer?: User
  chatId?: number
  /** What a link brings. */
  prefill?: { seller: string; amount: string; title: string }
  onCreated?: (deal: EscrowDeal) => void
}

interface Form {
  seller: string
  template: string
  title: string
  terms: string
  amount: string
  staged: boolean
  stages: Stage[]
}

const PATH = "/api/deals"
const START: Form = {
  seller: "",
  template: "other",
  title: "",
  terms: "",
  amount: "",
  staged: false,
  stages: FIRST_STAGES,
}

/** The buyer gives the guarantor the money for something that somebody sells. */
export function DealCreateSheet({ open, ...rest }: Props) {
  return (
    <Sheet open={open} tall title="Сделка через гаранта" onClose={rest.onClose}>
      <DealForm {...rest} />
    </Sheet>
  )
}

function DealForm({ onClose, peer, chatId, prefill, onCreated }: Omit<Props, "open">) {
  const toast = useToast()
  const place = peer ? `with_${peer.id}` : prefill ? `link_${prefill.seller.toLowerCase()}` : "new"
  const [typed, change, drop] = useFormDraft<Form>(`deal_${place}`)
  const form = { ...START, ...typed }
  const { template, title, terms, amount, staged, stages } = form
  const recipient = useRecipient(prefill ? `@${prefill.seller}` : form.seller)
  const seller = peer ?? recipient.user
  const { wallet, err, reload } = useWallet()
  const load = useLoad((signal) => api<DealTemplates>("/api/deals/templates", { signal }), [])
  const fees = load.data
  const chosen = fees?.templates.find(({ key }) => key === template)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the link comes first, what is typed afterwards stays
  useLayoutEffect(() => {
    change({
      ...(prefill?.amount && { amount: typedSum(prefill.amount, AMOUNT_DIGITS), staged: false }),
      ...(prefill?.title && { title: prefill.title }),
    })
  }, [])

  const sums = staged ? stages.map((stage) => parseDealAmount(stage.amount)) : [parseDealAmount(amount)]
  const sum = fromMillionths(sums.reduce((all, part) => all + millionths(part), 0))
  // Null until both fees and wallet are known: with a guess, another sum would be taken than the button names.
  const fee = fees && wallet ? dealFee(sum, fees, wallet.premium) : null
  const total = fromMillionths(millionths(sum) + millionths(fee))
  const balance = wallet?.balances.VLM ?? 0
  const isComplete = seller !== null && title.trim() !== "" && sums.every((part) => part >= 1)

  const pick = (next: DealTemplate) => {
    const all = fees?.templates ?? []
    const isTyped = (text: string, field: "title" | "terms") =>
      text !== "" && !all.some((known) => known[field] === text)
    change({
      template: next.key,
      ...(next.key !== "other" && !isTyped(title, "title") && { title: next.title }),
      ...(next.key !== "other" && !isTyped(terms, "terms") && { terms: next.terms }),
    })
  }

  /** Without the terms: whoever changes them after a lost answer still pays once. */
  const payment: Pick<DealRequest, "seller" | "amount"> = { seller: seller?.username ?? "", amount: sum }
  const lacking = fee === null || sum < 1 || isUnanswered(PATH, payment) ? 0 : lackingOf(total, balance)

  const [create, busy] = useAction(async () => {
    const agreed: Omit<DealRequest, keyof typeof payment> = {
      title: title.trim(),
      terms: terms.trim() || undefined,
      milestones: staged
        ? stages.map((stage, index) => ({ title: stage.title.trim() || `Этап ${index + 1}`, amount: sums[index]! }))
        : undefined,
      template: template === "other" ? undefined : template,
      checklist: chosen?.checklist.length ? chosen.checklist : undefined,
      chat_id: chatId,
      expected_price: total,
    }
    const { deal, earlier } = await payOnce<DealReply>(PATH, payment, agreed).catch(
      // Premium may have ended since, and the fee is another one.
      lookAgain(reload, load.reload),
    )
    if (earlier) {
      // The new words stay in the form.
      toast(`Сделка #${deal.id} уже создана — с прежними условиями. Проверьте её`, "info", 6000)
    } else {
      toast(`Сделка #${deal.id} создана, ${fmtDealAmount(deal.amount + deal.fee)} у гаранта`, "success")
      drop({ template, title, terms, amount, staged, stages })
    }
    onCreated?.(deal)
    onClose()
  })

  return (
    <PayForm className={css.form} inert={busy} onSubmit={create}>
      {peer ? (
        <Row
          className={css.seller}
          left={<Avatar user={peer} size={36} />}
          title={peer.display_name}
          sub={`продавец · @${peer.username}`}
          right={<DealReputation userId={peer.id} />}
        />
      ) : (
        <div className={css.group}>
          <Field label="Продавец" error={recipient.problem}>
            <input
              className="input"
              value={recipient.typed}
              placeholder="@имя продавца"
              {...VERBATIM}
              onChange={({ target }) => {
                recipient.setTyped(target.value)
                change({ seller: target.value })
              }}
            />
          </Field>
          {recipient.user && <Found user={recipient.user} />}
        </div>
      )}

      {fees && (
        <fieldset className={`chips ${css.templates}`} aria-label="Шаблон">
          {fees.templates.map((choice) => (
            <button key={choice.key} type="button" aria-pressed={choice.key === template} onClick={() => pick(choice)}>
              {choice.title}
            </button>
          ))}
        </fieldset>
      )}
      <Field label="Что покупаете">
        <input
          className="input"
          value={title}
          maxLength={120}
          placeholder="Например: аккаунт, ключ, услуга"
          onChange={({ target }) => change({ title: target.value })}
        />
      </Field>
      <Field label="Условия">
        <textarea
          className="input"
          rows={3}
          value={terms}
          maxLength={2000}
          placeholder="Что именно и в какой срок должен сделать продавец"
          onChange={({ target }) => change({ terms: target.value })}
        />
      </Field>
      {chosen && chosen.checklist.length > 0 && (
        <p className="hint">Чек-лист приёмки: {chosen.checklist.join(" · ")}</p>
      )}
      {/* Paid in stages, there is nothing to hand over. */}
      {chosen?.digital && !staged && (
        <p className="hint">
          🔑 Цифровой товар: продавец передаст данные через карточку сделки, вы увидите их сразу после оплаты. На
          проверку и спор — {fees?.secret_dispute_hours ?? 24} ч.
        </p>
      )}

      <div className="list">
        <Row
          title="Поэтапная оплата"
          sub="Продавец получает USDT VLM за каждый принятый этап"
          right={<Toggle checked={staged} onChange={(on) => change({ staged: on })} />}
        />
      </div>
      {staged ? (
        <div className={css.group}>
          <DealStages stages={stages} onChange={(stages) => change({ stages })} />
          <p className="hint">
            Итого {fmtDealAmount(sum)}
            {fee !== null && ` · комиссия ${fmtDealAmount(fee)}`}
          </p>
        </div>
      ) : (
        <SumField
          label="Сумма"
          digits={AMOUNT_DIGITS}
          value={amount}
          onChange={(amount) => change({ amount })}
          hint={`Доступно ${fmtVlm(balance, AMOUNT_DIGITS)} USDT VLM${fee === null ? "" : ` · комиссия ${fmtDealAmount(fee)}`}`}
        />
      )}

      {lacking > 0 && (
        <div className={`notice ${css.short}`}>
          <p>
            На балансе {fmtVlm(balance, AMOUNT_DIGITS)} USDT VLM. Чтобы создать сделку, нужно {fmtDealAmount(total)}.
            Пополните кошелёк — и кнопка заработает.
          </p>
          <button
            type="button"
            className="btn amber sm"
            onClick={() => needVlm({ need: lacking, amount: total }, { reason: "Сделка через гаранта" })}
          >
            Пополнить
          </button>
        </div>
      )}
      {fee === null && (load.error || err) && (
        <div className={`error ${css.short}`}>
          <p>Не удалось узнать комиссию. {load.error?.message ?? err}</p>
          <button
            type="button"
            className="btn sm"
            onClick={() => {
              void load.reload()
              void reload()
            }}
          >
            Повторить
          </button>
        </div>
      )}
      {!busy && <Unanswered path={PATH} body={payment} />}
      <button type="submit" className="btn primary block" disabled={!isComplete || fee === null || lacking > 0 || busy}>
        {busy
          ? "…"
          : lacking > 0
            ? "Не хватает USDT VLM"
            : `Зарезервировать ${fee === null || sum === 0 ? "" : fmtDealAmount(total)}`}
      </button>
      <p className={`hint ${css.foot}`}>
        USDT VLM хранятся у гаранта и уходят продавцу только после вашего подтверждения. Спор решает арбитр.
      </p>
    </PayForm>
  )
}

function Found({ user }: { user: Recipient }) {
  return (
    <p className={css.found}>
      <Icon name="check" size={16} />
      <span>
        {user.display_name} (@{user.username})
      </span>
      <DealReputation userId={user.id} />
    </p>
  )
}
