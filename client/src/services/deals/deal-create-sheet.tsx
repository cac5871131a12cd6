/*
 * Lets a buyer set up an escrow deal and pay for it in one submit. What is typed lives in a
 * payment draft, laid over defaults and anything a link brings; from it come the sum, then the fee
 * and total once the deal rules and the wallet are loaded. The submit sends that total as the
 * expected price, so the person pays what the button names. A payment whose answer was lost is
 * recognised by seller and amount alone, which is why these two are kept apart from the terms.
 */
import type { DealReply, DealRequest, DealTemplates, EscrowDeal } from "@contract/deals.ts"
import type { User } from "@contract/user.ts"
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
import { usePaymentDraft } from "@/wallet/shared/use-payment-draft.ts"
import { useRecipient } from "@/wallet/shared/use-recipient.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { dealFee } from "../shared/deal-fee.ts"
import { DealReputation } from "./deal-bits.tsx"
import css from "./deal-create.module.css"
import { type DealForm, fromTemplate, isFilled, START, sumOf, termsOf } from "./deal-form.ts"
import { DealStages } from "./deal-stages.tsx"
import { AMOUNT_DIGITS, fmtDealAmount } from "./deal-status.ts"

interface Props {
  open: boolean
  onClose: () => void
  /** The seller; without one the person names them. */
  peer?: User
  /**
   * Sent along with the new deal as `chat_id`.
   */
  chatId?: number
  /** What a link brings. */
  prefill?: { seller: string; amount: string; title: string }
  /**
   * Also called when the service answers with a deal that an earlier try had already created.
   */
  onCreated?: (deal: EscrowDeal) => void
}

/**
 * Paying, the check for an unanswered payment and the notice about it must all use this same path
 * together with the same `payment` body, or a lost payment would not be found again.
 */
const PATH = "/api/deals"

/** The buyer gives the guarantor the money for something that somebody sells. */
export function DealCreateSheet({ open, ...rest }: Props) {
  const { peer, prefill } = rest
  // Another link, also while this one is open, is another form.
  const place = peer ? `with_${peer.id}` : prefill ? `link_${Object.values(prefill).join("_")}` : "new"
  // `place` is both the React key and part of the draft's name. Peer 7 gives "with_7"; a link with
  // seller "shop", amount "5" and title "Key" gives "link_shop_5_Key". When it changes, React
  // mounts a new form, so no state of the previous one leaks in. A peer takes precedence over a
  // link.
  return (
    <Sheet open={open} tall title="Сделка через гаранта" onClose={rest.onClose}>
      <NewDeal key={place} place={place} {...rest} />
    </Sheet>
  )
}

function NewDeal({ place, onClose, peer, chatId, prefill, onCreated }: Omit<Props, "open"> & { place: string }) {
  const toast = useToast()
  const { typed, type, pay } = usePaymentDraft<DealForm>(`deal_${place}`)
  const { title = "", amount = "" } = prefill ?? {}
  // Later spreads win: defaults, then the link's title and amount, then what the person typed. A
  // link with amount 25 shows 25 until the person types 30, and from then on 30.
  const form: DealForm = { ...START, title, amount: typedSum(amount, AMOUNT_DIGITS), ...typed }
  // Hooks can't be skipped, so this runs even with a `peer`, whose value then wins on the next
  // line. A link's seller is used instead of the one in the draft.
  const recipient = useRecipient(prefill ? `@${prefill.seller}` : form.seller)
  const seller = peer ?? recipient.user
  const sum = sumOf(form)
  const { rules, fee, total, balance, problem, reload } = useCost(sum)
  // Undefined until the rules are loaded, and also when the draft names a template that is no
  // longer in the list.
  const chosen = rules?.templates.find(({ key }) => key === form.template)

  /** Without the terms: whoever changes them after a lost answer still pays once. */
  const payment: Pick<DealRequest, "seller" | "amount"> = { seller: seller?.username ?? "", amount: sum }
  // Zero here doesn't prove that the balance suffices: it is also zero while the fee is unknown,
  // for a sum below 1, and for an unanswered payment. That last one may already have lowered the
  // balance, and asking for a top-up would block the retry that settles it.
  const lacking = fee === null || sum < 1 || isUnanswered(PATH, payment) ? 0 : lackingOf(total, balance)
  // The fee has to be checked separately, because an unknown fee leaves `lacking` at 0 and would
  // otherwise enable the button without a known price.
  const isReady = seller !== null && isFilled(form) && fee !== null && lacking === 0

  const [create, busy] = useAction(async () => {
    // `expected_price` is the total as shown at the moment of the press. It stays outside
    // `payment`, so a changed fee doesn't make a retry look like another payment.
    const agreed = { ...termsOf(form, chosen), chat_id: chatId, expected_price: total }
    // Premium may have ended since, and the fee is another one.
    const { deal, earlier } = await pay(() => payOnce<DealReply>(PATH, payment, agreed).catch(lookAgain(reload)))
    // Words that didn't go out stay in the form.
    type(earlier ? typed : { seller: typed.seller })
    // An earlier deal keeps its earlier terms, so the person is told to check it rather than that
    // the new ones were accepted. The success text counts amount and fee from the reply, not from
    // the form.
    if (earlier) toast(`Сделка #${deal.id} уже создана — с прежними условиями. Проверьте её`, "info", 6000)
    else toast(`Сделка #${deal.id} создана, ${fmtDealAmount(deal.amount + deal.fee)} у гаранта`, "success")
    onCreated?.(deal)
    onClose()
  })

  // The form is inert while the payment runs, so the fields can't drift away from what was sent.
  // Until the fee is known, or while the sum is 0, the button names no amount.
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
        <SellerField recipient={recipient} onType={(seller) => type({ seller })} />
      )}
      <Subject form={form} change={type} rules={rules} />
      <div className="list">
        <Row
          title="Поэтапная оплата"
          sub="Продавец получает USDT VLM за каждый принятый этап"
          right={<Toggle checked={form.staged} onChange={(staged) => type({ staged })} />}
        />
      </div>
      {form.staged ? (
        <div className={css.group}>
          <DealStages stages={form.stages} onChange={(stages) => type({ stages })} />
          <p className="hint">
            Итого {fmtDealAmount(sum)}
            {fee !== null && ` · комиссия ${fmtDealAmount(fee)}`}
          </p>
        </div>
      ) : (
        <SumField
          label="Сумма"
          digits={AMOUNT_DIGITS}
          value={form.amount}
          onChange={(amount) => type({ amount })}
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
      {fee === null && problem && (
        <div className={`error ${css.short}`}>
          <p>Не удалось узнать комиссию. {problem}</p>
          <button type="button" className="btn sm" onClick={reload}>
            Повторить
          </button>
        </div>
      )}
      {!busy && <Unanswered path={PATH} body={payment} />}
      <button type="submit" className="btn primary block" disabled={!isReady || busy}>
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

/** What a deal over this sum costs the person, and what they have. */
function useCost(sum: number) {
  // The fee depends on two independent loads, the deal rules and the wallet's premium state;
  // either may arrive first or fail alone.
  const { wallet, err, reload } = useWallet()
  const load = useLoad((signal) => api<DealTemplates>("/api/deals/templates", { signal }), [])
  const rules = load.data
  // Null until both rules and wallet are known: with a guess, another sum would be taken than the button names.
  const fee = rules && wallet ? dealFee(sum, rules, wallet.premium) : null
  // The addition is done in millionths because decimals drift: 0.1 + 0.2 gives
  // 0.30000000000000004. A balance of 0 may just mean that the wallet isn't loaded; `fee` is null
  // then, which keeps the form from asking for a top-up. If both loads fail, the error of the
  // rules is the one shown.
  return {
    rules,
    fee,
    total: fromMillionths(millionths(sum) + millionths(fee)),
    balance: wallet?.balances.VLM ?? 0,
    problem: load.error?.message ?? err,
    // Renews both sources, since either can change the fee. It serves the retry button and also
    // the payment's failure path.
    reload() {
      void load.reload()
      void reload()
    },
  }
}

interface SellerFieldProps {
  recipient: ReturnType<typeof useRecipient>
  onType: (name: string) => void
}

function SellerField({ recipient: { typed, setTyped, user, problem }, onType }: SellerFieldProps) {
  return (
    <div className={css.group}>
      <Field label="Продавец" error={problem}>
        <input
          className="input"
          value={typed}
          placeholder="@имя продавца"
          {...VERBATIM}
          onChange={({ target }) => {
            // The name goes to two places: the recipient hook, which shows it and looks the user
            // up, and the form draft, which hands it back to that hook when the form is mounted
            // again.
            setTyped(target.value)
            onType(target.value)
          }}
        />
      </Field>
      {user && (
        <p className={css.found}>
          <Icon name="check" size={16} />
          <span>
            {user.display_name} (@{user.username})
          </span>
          <DealReputation userId={user.id} />
        </p>
      )}
    </div>
  )
}

interface SubjectProps {
  form: DealForm
  /**
   * Takes only the fields that change; the rest of the form stays as typed.
   */
  change: (next: Partial<DealForm>) => void
  rules: DealTemplates | undefined
}

/** What is bought, and on which terms. */
function Subject({ form, change, rules }: SubjectProps) {
  const { template, title, terms, staged } = form
  const templates = rules?.templates ?? []
  // Finds the very object that is in `templates`, which is what lets the chips below compare by
  // identity to mark the pressed one.
  const chosen = templates.find(({ key }) => key === template)
  // The chips wait for the rules, but title and terms can be typed before that. The digital goods
  // hint disappears as soon as staged payment is switched on.
  return (
    <>
      {rules && (
        <fieldset className={`chips ${css.templates}`} aria-label="Шаблон">
          {templates.map((choice) => (
            <button
              key={choice.key}
              type="button"
              aria-pressed={choice === chosen}
              onClick={() => change(fromTemplate(form, choice, templates))}
            >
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
          проверку и спор — {rules?.secret_dispute_hours ?? 24} ч.
        </p>
      )}
    </>
  )
}
