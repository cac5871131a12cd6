/*
 * Offers the buttons that an order allows, asks what each needs and sends it. `stepsOf` holds the
 * wording, `useOrderActions` does the asking and sending, and `OrderButtons` joins the two by the
 * order's `can` flags. A press goes from the button to `start`, through a question if the step has
 * one, and on to a POST, whose reply is handed to `onReply`. Confirming passes through a sheet
 * first, and `pay` goes to `pressPaid` instead of the POST here.
 */
import type { OrderAction, OrderReply, P2POrder, P2PRole } from "@contract/p2p.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useGone } from "@/core/hooks/use-gone.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { getAccountId } from "@/core/net/session.ts"
import type { ConfirmQuestion, TextQuestion } from "@/core/ui/dialogs.tsx"
import { askConfirm, askText, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { draftKey, readDraft, writeDraft } from "@/core/vault/drafts.ts"
import { COIN, fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"
import css from "./deal-sheet.module.css"
import { isModerated } from "./order-texts.ts"
import { pressPaid } from "./shared/paid-presses.ts"

/**
 * A step with neither question is sent at once. If both were set, the yes or no would come first,
 * then the words.
 */
interface Step {
  label: string
  /** Class of its button. */
  look: string
  /** What is asked first: yes or no, or for words. */
  ask?: ConfirmQuestion
  askNote?: TextQuestion
  done: string
}

/** What each action of an order is called and asks, in the order of the buttons. */
function stepsOf(order: P2POrder, role: P2PRole): Partial<Record<OrderAction, Step>> {
  const { status } = order
  const isSeller = role === "operator"
  const isDisputed = isModerated(order)
  // Only a buyer can be late: once the time to pay is over, the dispute is worded as a payment
  // made afterwards.
  const isLate = !isSeller && status === "expired"
  const amount = fmtRubExact(order.pay_total_rub)
  // The keys' order reaches the screen because `Object.entries` keeps it, so moving an entry moves
  // its button. `confirm` has no question here since `OrderButtons` asks in its sheet, and a
  // seller's `admit` is undefined, which drops the button. `invite` isn't listed, so it gets no
  // button even when allowed.
  return {
    pay: {
      label: "Я оплатил",
      look: "primary",
      ask: {
        title: `Вы уже перевели ${amount}?`,
        text: "Нажимайте, только когда перевод уже отправлен из вашего банка. Продавец получит уведомление и проверит поступление.",
        confirmLabel: "Да, перевёл",
      },
      done: "Продавец получил уведомление",
    },
    confirm: {
      label: isDisputed ? "Деньги получены — закрыть спор" : "Деньги получены",
      look: status === "awaiting_payment" ? "outline" : "primary",
      done: "Сделка завершена",
    },
    dispute: {
      label: isSeller ? "Денег нет — спор" : isLate ? "Я оплатил позже — спор" : "Открыть спор",
      look: "danger",
      askNote: {
        title: isSeller ? "Денег нет — открыть спор" : "Открыть спор",
        text: isSeller
          ? "Что не так: денег нет, другая сумма, платил другой человек?"
          : isLate
            ? "Когда и сколько вы перевели? Приложите чек в чате сделки."
            : "Опишите, что случилось.",
        maxLength: 2000,
        confirmLabel: "Открыть спор",
        danger: true,
      },
      done: "Спор открыт",
    },
    admit:
      role === "customer"
        ? {
            label: isDisputed ? "Я не платил — закрыть спор" : "Я не платил",
            look: "outline",
            ask: {
              title: "Вы не переводили деньги?",
              text: isDisputed ? "Спор закроется в пользу продавца, сделка отменится." : "Сделка отменится.",
              confirmLabel: "Да, я не платил",
              danger: true,
            },
            done: "Сделка отменена",
          }
        : undefined,
    cancel: {
      label: "Отменить сделку",
      look: "ghost",
      ask: {
        title: "Отменить сделку?",
        text: "Отменяйте, только если вы не переводили деньги.",
        confirmLabel: "Отменить сделку",
        danger: true,
      },
      done: "Сделка отменена",
    },
    appeal: {
      label: "Обжаловать решение",
      look: "outline",
      askNote: {
        title: "Обжаловать решение",
        text: "Почему решение неверное?",
        maxLength: 1000,
        required: true,
        confirmLabel: "Отправить",
      },
      done: "Отправлено модератору",
    },
  }
}

/**
 * Kept apart from `stepsOf`, as the chat starts it through `inviteModerator`. In a dispute the
 * moderator merely joins; before one, inviting also stops the deal, and the question has to say
 * so.
 */
const inviteStep = ({ status }: P2POrder): Step => ({
  label: "Пригласить модератора",
  look: "outline",
  ask: {
    title: "Пригласить модератора?",
    text:
      status === "disputed"
        ? "Модератор прочитает всю переписку и решит спор."
        : "Сделка остановится и будет ждать модератора: время не идёт, монеты заморожены, решение примет он. Закрыть сделку самим можно будет только в пользу другой стороны.",
    confirmLabel: "Пригласить",
  },
  done: "Модератор приглашён",
})

/**
 * `onReply` gets the order after each action sent from here and also after the check that follows
 * a failure; `onChanged` is called after a success only.
 */
interface Options {
  id: number
  onReply: (reply: OrderReply) => Promise<void>
  onChanged?: () => void
}

/** Asks what an action needs, and does it once however often it is pressed. */
export function useOrderActions({ id, onReply, onChanged }: Options) {
  const toast = useToast()
  const once = useOneEffect()
  /** Over another deal, which a tapped notice can open, a question would be taken for that one's. */
  const gone = useGone()

  /** The action that is on its way, or was last: a silent connection can take a minute. */
  const [last, setLast] = useState<OrderAction | null>(null)
  // The toast and both callbacks come after the awaited request, so a failed one reaches none of
  // them. `once` is given the action together with its body, and the key it hands to `request`
  // travels with the POST.
  const [runOrderAction, busy] = useAction(async (action: OrderAction, body: object, done: string) => {
    setLast(action)
    const path = `/api/p2p/orders/${id}/${action}`
    const request = (idemKey: string) => api<OrderReply>(path, { method: "POST", body, idemKey })
    const reply = await once([action, body], request)
    toast(done, "success")
    onChanged?.()
    await onReply(reply)
  })

  /** The answer may have been lost after it took effect. */
  const isStillAllowed = async (action: OrderAction) => {
    try {
      // Reading the order again tells whether the action is still open; if it took effect after
      // all, its flag will normally be gone. The fresh order is passed on too, so the screen
      // catches up.
      const reply = await api<OrderReply>(`/api/p2p/orders/${id}`)
      await onReply(reply)
      return reply.order.can[action] === true
    } catch {
      // With no answer nothing is known, so the action counts as allowed and the seller or buyer
      // may try again with their words kept.
      return true
    }
  }

  // Takes a step through its question to the request. Resolves without sending if the question is
  // declined or closed.
  const start = async (action: OrderAction, { ask, askNote, done }: Step) => {
    if (ask && !(await askConfirm({ ...ask, until: gone() }))) return
    // The press is repeated until the service has heard it, also after the page was loaded anew.
    if (action === "pay") return void pressPaid(id).catch(() => {})
    // What remains without a note is sent with an empty body.
    if (!askNote) return void runOrderAction(action, {}, done)
    // The words stay until they have arrived: the question may be closed by a tap beside it.
    const key = draftKey(`p2p_${action}_${id}`, getAccountId() ?? 0)
    // The key names the action, the order and the account, so a dispute's words don't turn up in
    // an appeal or in another deal. Emptied text is stored as null.
    const onType = (text: string) => writeDraft(key, text || null)
    // Reads the draft at each call, so a question asked again opens with the words typed before.
    // `gone()` is also called anew for each question.
    const askForNote = () =>
      askText({ multiline: true, ...askNote, initial: readDraft(key) ?? "", onType, until: gone() })
    // Null means that the question was closed without sending. An empty string is an answer, and
    // would be sent as an empty note.
    let note = await askForNote()
    // After a failure it is asked again.
    while (note !== null && !(await runOrderAction(action, { note }, done))) {
      // Stops when the order no longer allows the action, or when this screen has gone during the
      // waiting. The draft is left in place in both cases.
      if (!(await isStillAllowed(action)) || gone().aborted) return
      note = await askForNote()
    }
    // A note that isn't null here has been sent, so its draft can go. After a closed question it
    // stays for the next time.
    if (note !== null) onType("")
  }
  // `last` outlives the request, so it is `busy` that decides: the result is false, or the name of
  // the action under way.
  return { busy: busy && last, start }
}

interface Props {
  order: P2POrder
  role: P2PRole
  actions: ReturnType<typeof useOrderActions>
}

/** Exactly what the service allows. */
export function OrderButtons({ order, role, actions: { busy, start } }: Props) {
  // Whether the sheet that asks about the money is open; it is the only way from the button to
  // `confirm`.
  const [isConfirming, setConfirming] = useState(false)
  // Or the sheet would open by itself with the next dispute.
  if (isConfirming && !order.can.confirm) setConfirming(false)
  const steps = Object.entries(stepsOf(order, role)) as [OrderAction, Step | undefined][]
  // A button needs both a step for this role and the service's flag, and `flatMap` drops the rest
  // while narrowing the type.
  const allowed = steps.flatMap(([action, step]) => (step && order.can[action] ? [{ action, step }] : []))
  // Also leaves out the sheet, which could only be opened from one of these buttons.
  if (allowed.length === 0) return null
  return (
    <>
      {allowed.map(({ action, step }) => (
        <button
          key={action}
          type="button"
          className={`btn block ${step.look}`}
          disabled={Boolean(busy)}
          onClick={() => (action === "confirm" ? setConfirming(true) : void start(action, step))}
        >
          {busy === action ? <Spinner size={18} /> : step.label}
        </button>
      ))}
      <Sheet open={isConfirming} title="Деньги точно пришли?" onClose={() => setConfirming(false)}>
        <div className={css.deal}>
          <p className="notice">
            Откройте приложение банка и проверьте: пришло <b>{fmtRubExact(order.pay_total_rub)}</b>
            {order.payer?.name && ` от ${order.payer.name.replace(/\.$/, "")}`}. Скриншот или уведомление — не
            доказательство. После подтверждения {fmtVlm(order.amount_usdt)} {COIN} уйдут покупателю, отменить нельзя.
          </p>
          <button
            type="button"
            className="btn primary block"
            disabled={Boolean(busy)}
            onClick={() => {
              // Closed before sending, so the progress is seen on the button underneath. The `!`
              // holds because `stepsOf` fills `confirm` for every role and status.
              setConfirming(false)
              void start("confirm", stepsOf(order, role).confirm!)
            }}
          >
            Да, деньги на счёте
          </button>
        </div>
      </Sheet>
    </>
  )
}

/** For the chat, which offers it in its own words. */
export const inviteModerator = (order: P2POrder, { start }: ReturnType<typeof useOrderActions>) =>
  start("invite", inviteStep(order))
