/*
 * Shows the controls that a person has over a deal, chosen by role and status. Buyer and seller
 * get at most one step forward and one back plus a dispute dialog, while the arbiter of a disputed
 * deal gets the decision dialog instead. Requests go out through the `act` passed in, and `busy`
 * disables the buttons that start them. The dialogs hold their text in drafts stored per deal and
 * clear them only after `act` reports success.
 */
import type { DealDecision, EscrowDeal } from "@contract/deals.ts"
import { useState } from "react"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useJustChanged } from "@/core/hooks/use-just-changed.ts"
import { cls } from "@/core/ui/cls.ts"
import { Confirm } from "@/core/ui/kit.ts"
import css from "./deal.module.css"
import { writtenGoods } from "./deal-goods.tsx"
import { isActiveDeal } from "./deal-status.ts"
import type { DealAct } from "./use-deal-act.ts"

interface Props {
  deal: EscrowDeal
  busy: boolean
  act: DealAct
}

/**
 * `action` is the last part of the request path in `press`, so it must match what the service
 * accepts; `label` is only shown.
 */
interface Step {
  label: string
  action: string
}

/** What leads the deal on, and what ends it. */
function stepsOf({ role, status, milestones = [] }: EscrowDeal): { forward?: Step; back?: Step } {
  // With milestones the seller gets no step here once the deal is accepted, neither delivery nor
  // cancelling, and `waitsFor` supplies a hint in place of the button.
  const isStaged = milestones.length > 0
  if (role === "seller") {
    if (status === "funded") {
      // Declining and cancelling are the same request, `refund`; only the label differs with the
      // status.
      return { forward: { label: "Принять", action: "accept" }, back: { label: "Отклонить", action: "refund" } }
    }
    if (status !== "accepted" || isStaged) return {}
    return { forward: { label: "Выполнено", action: "delivered" }, back: { label: "Отменить", action: "refund" } }
  }
  if (role !== "buyer") return {}
  // Before the seller accepts, the buyer can only call the deal off. From "accepted" on that way
  // back is gone, and what remains is release or a dispute.
  if (status === "funded") return { back: { label: "Отменить сделку", action: "refund" } }
  if (status !== "accepted" && status !== "delivered") return {}
  return { forward: { label: isStaged ? "Оплатить все этапы" : "Подтвердить получение", action: "release" } }
}

/**
 * Called only when `stepsOf` gives no forward step, so the line of the paying button explains the
 * wait instead.
 */
function waitsFor({ role, milestones = [] }: EscrowDeal): string {
  if (role === "buyer") return "Продавец ещё не принял сделку"
  // One pending milestone is enough to tell the seller to go on working: with "released" and
  // "pending" it is still their turn. With none pending, or no milestones at all, the buyer is the
  // one awaited.
  const isWorking = milestones.some(({ status }) => status === "pending")
  return isWorking ? "Отмечайте готовые этапы: покупатель оплатит каждый" : "Ждём, что ответит покупатель"
}

export function DealButtons({ deal, busy, act }: Props) {
  const { id, role, status, has_secret, secret_revealed_at } = deal
  // The buyer's button pays at once: it doesn't stand out before there is something to judge.
  const isDue = role === "seller" || (status === "delivered" && (!has_secret || Boolean(secret_revealed_at)))
  // These hooks have to stay above the early returns below, since React needs the same hooks in
  // the same order on each render.
  const [isDisputing, setDisputing] = useState(false)
  // While this is true the whole block is inert, so a press meant for the previous status can't
  // hit a button that has just taken its place.
  const isFresh = useJustChanged(status)
  const { forward, back } = stepsOf(deal)
  const press = ({ action }: Step) => {
    // Once the work is done there is no place for goods any more: the buyer would never get what is written there.
    const secret = action === "delivered" && writtenGoods(id)
    // Written goods go to the `secret` path in place of the plain `delivered` request. With
    // nothing written, or with another action, `secret` is falsy and the path is built from the
    // action.
    void (secret ? act(`/api/deals/${id}/secret`, { secret }) : act(`/api/vlm/escrow/${id}/${action}`))
  }

  // Has to come before the check for active deals: the arbiter's view depends on "disputed" alone,
  // and the arbiter must not get the buttons of the parties.
  if (role === "arbiter") return status === "disputed" ? <Decision deal={deal} busy={busy} act={act} /> : null
  if (!isActiveDeal(status)) return null
  return (
    // Paying has a line of its own. It stays empty as long as there is nothing to pay: what cancels never moves there.
    <div className={css.buttons} inert={isFresh}>
      {forward ? (
        <button type="button" className={cls("btn", isDue && "primary")} disabled={busy} onClick={() => press(forward)}>
          {forward.label}
        </button>
      ) : (
        <p className="hint">{waitsFor(deal)}</p>
      )}
      {back && (
        <button type="button" className="btn ghost" disabled={busy} onClick={() => press(back)}>
          {back.label}
        </button>
      )}
      <button type="button" className={`btn ghost ${css.danger}`} disabled={busy} onClick={() => setDisputing(true)}>
        Открыть спор
      </button>
      {isDisputing && <Dispute id={id} act={act} onClose={() => setDisputing(false)} />}
    </div>
  )
}

function Dispute({ id, act, onClose }: Pick<Props, "act"> & { id: number; onClose: () => void }) {
  const [note, setNote] = useDraft(`deal_dispute_${id}`)
  const open = async () => {
    // Closing first takes the dialog away, so the same dispute can't be confirmed twice while the
    // request runs.
    onClose()
    // The words are kept until the dispute has arrived.
    if (await act(`/api/deals/${id}/dispute`, { note })) setNote("")
  }
  return (
    <Confirm
      open
      danger
      title={`Спор по сделке #${id}`}
      text="Опишите проблему. Арбитр изучит обсуждение и доказательства сторон и примет решение: выплата, возврат или разделение."
      confirmLabel="Открыть спор"
      onConfirm={() => void open()}
      onCancel={onClose}
    >
      <textarea
        className="input"
        rows={3}
        value={note}
        maxLength={2000}
        placeholder="Что пошло не так"
        aria-label="Что пошло не так"
        onChange={({ target }) => setNote(target.value)}
      />
    </Confirm>
  )
}

type Action = DealDecision["action"]
/**
 * The Record type forces an entry for each action in the contract, so a new action fails to
 * compile until it has its texts here.
 */
const DECISIONS: Record<Action, [label: string, text: string]> = {
  release: ["Выдать продавцу", "Средства (остаток) уйдут продавцу."],
  refund: ["Вернуть покупателю", "Средства (остаток) вернутся покупателю."],
  split: ["Разделить", "Разделить сумму между сторонами."],
}

function Decision({ deal, busy, act }: Props) {
  const { id, released_amount } = deal
  const [action, setAction] = useState<Action | null>(null)
  // Lives outside the dialog: after a cancel, the slider reopens at the share last set, not at 50.
  const [percent, setPercent] = useState(50)
  const [note, setNote] = useDraft(`deal_decision_${id}`)
  // Splitting is offered only while nothing has been released; after a partial payout the
  // remainder goes wholly to one side.
  const actions: Action[] = released_amount > 0 ? ["release", "refund"] : ["release", "refund", "split"]
  const decide = async (action: Action) => {
    // Closes the dialog at once. The parameter shadows the state of the same name, so the choice
    // is still there for the body below.
    setAction(null)
    // The share is sent only with a split, even if the slider was moved before another action was
    // picked. A note of spaces alone counts as no note.
    const body: DealDecision = {
      action,
      seller_pct: action === "split" ? percent : undefined,
      note: note.trim() || undefined,
    }
    // A failed request leaves the note in its draft for the next try.
    if (await act(`/api/deals/${id}/resolve`, body)) setNote("")
  }
  return (
    <div className={css.decision}>
      {actions.map((action) => (
        <button key={action} type="button" className="btn ghost" disabled={busy} onClick={() => setAction(action)}>
          {DECISIONS[action][0]}
        </button>
      ))}
      {action && (
        <Confirm
          open
          title="Решение арбитра"
          text={DECISIONS[action][1]}
          confirmLabel="Вынести решение"
          onConfirm={() => void decide(action)}
          onCancel={() => setAction(null)}
        >
          {action === "split" && (
            <label className={css.split}>
              Продавцу {percent}%
              <input
                type="range"
                min={0}
                max={100}
                value={percent}
                onChange={({ target }) => setPercent(target.valueAsNumber)}
              />
            </label>
          )}
          <textarea
            className="input"
            rows={2}
            value={note}
            maxLength={2000}
            placeholder="Обоснование (увидят обе стороны)"
            aria-label="Обоснование"
            onChange={({ target }) => setNote(target.value)}
          />
        </Confirm>
      )}
    </div>
  )
}
