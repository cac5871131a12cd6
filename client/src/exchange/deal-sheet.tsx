/*
 * Shows one deal and keeps it current while it is on screen. useOrder polls the order and also
 * listens to app events; its data feeds Deal, and answers from buttons, the payment press and the
 * chat are put back into that same data, so one copy drives the view. useSeenMark records how far
 * the person has looked, and DealSheet wraps the content as a sheet, a screen or an embedded
 * block. Deal composes the parts by role and status.
 */
import type { OrderReply, P2PMessage, P2POrder, P2PRole } from "@contract/p2p.ts"
import { useEffect, useLayoutEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Icon, IconBtn, Screen, Sheet, Spinner, useToast, Waiting } from "@/core/ui/kit.ts"
import { useLocked } from "@/core/ui/use-locked.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { COIN, fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"
import { BackButton } from "./back-button.tsx"
import { DealChat } from "./deal-chat.tsx"
import css from "./deal-sheet.module.css"
import { inviteModerator, OrderButtons, useOrderActions } from "./order-actions.tsx"
import {
  amountToCopy,
  creditedCoins,
  isActiveOrder,
  isClosedOrder,
  isModerated,
  requisitesTitle,
  requisitesToCopy,
  stateLabel,
  stateText,
  withMessage,
} from "./order-texts.ts"
import { formatCountdown, formatDealTime, useNowTicker } from "./order-times.ts"
import { markDealSeen, orderTimeMs } from "./shared/p2p-marks.ts"
import { paidPresses, pressPaid } from "./shared/paid-presses.ts"
import { showDeal } from "./shared/shown-deals.ts"
import { StateChip } from "./state-chip.tsx"

interface Props {
  id: number
  onClose: () => void
  /**
   * Called after a settled payment press and handed to the order actions, so the owner of a list
   * can refresh it.
   */
  onChanged?: () => void
  /** In place, below a way back. */
  embedded?: boolean
  /** A screen of its own. Without either it is a sheet. */
  asScreen?: boolean
  /**
   * Used in the embedded layout only.
   */
  backLabel?: string
}

/**
 * How often the order is loaded again: every 4 seconds while its status counts as open, every 30
 * seconds otherwise.
 */
const OPEN_MS = 4000
const CLOSED_MS = 30_000

/** The order with its messages, as new as the line allows. */
function useOrder(id: number) {
  // Kept as state because the interval goes into the same useLoad call whose reply decides it. It
  // starts false, so the slow interval holds until the first reply shows an open status.
  const [isOpen, setOpen] = useState(false)
  const load = useLoad(
    async (signal) => {
      const reply = await api<OrderReply>(`/api/p2p/orders/${id}`, { signal })
      setOpen(Boolean(stateLabel(reply.order.status).open))
      return reply
    },
    [id],
    { every: isOpen ? OPEN_MS : CLOSED_MS },
  )
  const { data, reload, setData } = load
  const app = useAppStore()

  // Works on the data of that moment, not on what was rendered, so a poll finishing in between
  // isn't overwritten by an older copy. Before the first load there is nothing to add to and the
  // value stays undefined, which the cast hides from the type.
  const addMessage = (message: P2PMessage) => setData((old) => (old && withMessage(old, message)) as OrderReply)
  const isLoaded = data !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: it adds to whatever stands there by then
  useEffect(() => {
    // Both events carry ids of any deal, so each handler compares first; Number makes a textual id
    // match too. An order event only triggers a reload, while a message is added directly, and
    // only once there is loaded data to hold it.
    const { on } = app.getState()
    const stops = [
      on("p2p:order", (changed) => Number(changed.id) === id && void reload()),
      on("p2p:message", ({ order_id, message }) => Number(order_id) === id && isLoaded && addMessage(message)),
    ]
    // Without this, the handlers of a previous id would go on reloading and adding messages after
    // the deal has changed or closed.
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, id, reload, isLoaded])
  return { ...load, addMessage }
}

/** What the person looks at is seen, but not behind another window or the app lock. */
function useSeenMark({ order, messages }: Partial<OrderReply>) {
  const isLocked = useLocked()
  const id = order?.id
  const last = messages?.at(-1)?.created_at
  // The later of the last message and the last update: with an update at 12:00 and a message at
  // 12:05 the mark is 12:05. On a tie the update's time is taken. Before the load both are
  // undefined and nothing is marked.
  const at = orderTimeMs(last) > orderTimeMs(order?.updated_at) ? last : order?.updated_at
  useEffect(() => {
    const mark = () => {
      if (id && at && !isLocked && document.visibilityState === "visible") markDealSeen(id, at)
    }
    // The event reports only later changes of visibility, so a deal that opens in a visible window
    // has to be marked here. Unlocking the app or a newer time runs the effect again and marks
    // once more.
    mark()
    document.addEventListener("visibilitychange", mark)
    return () => document.removeEventListener("visibilitychange", mark)
  }, [id, at, isLocked])
}

/** One deal for the two who trade: what it waits for, where the money goes, and what they say to each other. */
export function DealSheet({ id, onClose, onChanged, embedded, asScreen, backLabel = "Сделки" }: Props) {
  // DealSheet owns the loaded order for all three layouts; Deal below gets it as props.
  const load = useOrder(id)
  const { data, error, reload, take, addMessage } = load
  useSeenMark(data ?? {})
  // What showDeal returns serves as the effect's cleanup, so it runs when the deal closes and
  // before another id is announced.
  useEffect(() => showDeal(id), [id])
  const box = useRef<HTMLDivElement>(null)
  const isLoaded = data !== undefined
  // Embedded, the deal takes the place of a list that may have been scrolled far down.
  useLayoutEffect(() => {
    // Depends on the first load, not on the data itself, so later polls don't pull the reader back
    // to the top. The ref is set in the embedded layout alone; in the others it is null and
    // nothing scrolls.
    if (isLoaded) box.current?.scrollIntoView()
  }, [isLoaded])
  const title = `Сделка #${data?.order.id ?? id}`
  // The waiting view, with its error and retry, appears only without data. Once a deal is there,
  // it stays on screen even if a later load reports an error.
  const content = data ? (
    <Deal {...data} onReply={(reply) => take(reply, reply)} onMessage={addMessage} onChanged={onChanged} />
  ) : (
    <Waiting error={error} onRetry={reload} />
  )
  if (asScreen) {
    return (
      <Screen title={title} onBack={onClose} bodyClass="pad">
        {content}
      </Screen>
    )
  }
  if (embedded) {
    return (
      <div ref={box} className={css.inPlace}>
        <BackButton label={backLabel} onClick={onClose} />
        <h2 className={css.title}>{title}</h2>
        {content}
      </div>
    )
  }
  return (
    <Sheet open tall title={title} onClose={onClose}>
      {content}
    </Sheet>
  )
}

interface DealProps extends OrderReply {
  onReply: (reply: OrderReply) => Promise<void>
  onMessage: (message: P2PMessage) => void
  onChanged?: () => void
}

function Deal({ order, role, messages, onReply, onMessage, onChanged }: DealProps) {
  const { id, status, dispute } = order
  const toast = useToast()
  const isMounted = useMounted()
  const actions = useOrderActions({ id, onReply, onChanged })
  // Needs both the id in the shared store and an order still awaiting payment. As soon as a reply
  // moves the status on, the spinner goes and the buttons return, even if the id is still in the
  // store.
  const isPressed = useStore(paidPresses, (ids) => ids.includes(id)) && status === "awaiting_payment"
  // The press may come from the page before a reload: its answer is told here all the same.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one look at each press
  useEffect(() => {
    if (!isPressed) return
    pressPaid(id).then(
      (reply) => {
        // Closed and opened again meanwhile, the deal would tell it twice.
        if (!isMounted()) return
        // The reply goes into the loaded order first, so the view leaves the waiting state with
        // it. The success message is tied to the status in the reply, since an answer may carry
        // another status than paid; onChanged runs either way. A rejected press is swallowed here
        // and shows nothing.
        void onReply(reply)
        if (reply.order.status === "paid") toast("Продавец получил уведомление", "success")
        onChanged?.()
      },
      () => {},
    )
  }, [isPressed])

  const isSeller = role === "operator"
  // May be empty, and then no paragraph is drawn. While a press is pending, the spinner's text
  // stands in its place.
  const text = stateText(order, role)
  // Root of the deal's endpoints: for order 17 a file of message 5 is at
  // /api/p2p/orders/17/files/5, and new messages go to /api/p2p/orders/17/messages.
  const path = `/api/p2p/orders/${id}`
  return (
    <div className={css.deal}>
      <section className="card">
        <Head order={order} isSeller={isSeller} />
        {isPressed ? (
          <p className={css.pressed} role="status">
            <Spinner size={18} />
            Отмечаем оплату. Если связи нет, отметка уйдёт сама, как только она появится.
          </p>
        ) : (
          text && <p>{text}</p>
        )}
        {order.resolution_note && isClosedOrder(order) && <p>{order.resolution_note}</p>}
      </section>
      {role === "customer" && isActiveOrder(order) && order.requisites && (
        <Requisites order={order} isWaiting={status === "awaiting_payment" && !isPressed && !isModerated(order)} />
      )}
      {!isPressed && <OrderButtons order={order} role={role} actions={actions} />}
      {isSeller && order.warning && (
        <p className={`notice ${css.warning}`}>
          <Icon name="warn" size={18} />
          {order.warning}
        </p>
      )}
      {dispute && (
        <p className="error">
          <b>Спор</b>
          {dispute.kind === "late" && " (оплата после истечения времени)"}
          {dispute.note && `: ${dispute.note}`}
          {status === "disputed" && (
            <span className={css.decides}>Решает модератор — он читает переписку. Время не идёт.</span>
          )}
        </p>
      )}
      <DealChat
        order={order}
        role={role}
        messages={messages}
        onSent={onMessage}
        filePath={(messageId) => `${path}/files/${messageId}`}
        sendPath={`${path}/messages`}
        onInvite={role === "moderator" ? undefined : () => void inviteModerator(order, actions)}
      />
      <Summary order={order} role={role} />
    </div>
  )
}

function Head({ order, isSeller }: { order: P2POrder; isSeller: boolean }) {
  const { status, expires_at, confirm_due_at } = order
  // Ticks only while the status is open. It is given the order's own now, so the countdown can be
  // measured against that and not just the device's clock.
  const now = useNowTicker(Boolean(stateLabel(status).open), order.now)
  // Picks the words and the deadline as a pair. A seller with a paid order gets "подтвердить за"
  // with confirm_due_at, the buyer of the same order "на подтверждение". A moderated order or
  // another status gives an empty pair, so deadline is undefined and no countdown is drawn.
  const [what, deadline] = isModerated(order)
    ? []
    : status === "awaiting_payment"
      ? ["на оплату", expires_at]
      : status === "paid"
        ? [isSeller ? "подтвердить за" : "на подтверждение", confirm_due_at]
        : []
  return (
    <div className={css.head}>
      <span>
        <StateChip status={status} />
        {isSeller ? "продажа" : "покупка"}
      </span>
      {deadline && (
        <span className={css.countdown}>
          {what} <b>{formatCountdown(deadline, now)}</b>
        </span>
      )}
    </div>
  )
}

function Requisites({ order, isWaiting }: { order: P2POrder; isWaiting: boolean }) {
  const toast = useToast()
  // The assertion holds because Deal renders this part only when the order has requisites. Another
  // caller has to make the same check.
  const requisites = order.requisites!
  // Formatted for reading. The copy button goes through amountToCopy with the raw sum instead, so
  // a change of format here doesn't alter what lands in the clipboard.
  const amount = fmtRubExact(order.pay_total_rub)
  const { terms } = order.operator
  return (
    <section className="card">
      <span className="hint">{requisitesTitle(requisites)}</span>
      <div className={css.details}>
        <pre>{requisites.details}</pre>
        <IconBtn
          name="copy"
          title="Скопировать реквизиты"
          onClick={() => void copyAndTell(toast, requisitesToCopy(requisites), "Реквизиты скопированы")}
        />
      </div>
      <div className={css.amount}>
        <span>
          Сумма: <b>{amount}</b>
        </span>
        <button
          type="button"
          className="btn sm"
          onClick={() => void copyAndTell(toast, amountToCopy(order.pay_total_rub), "Сумма скопирована")}
        >
          <Icon name="copy" size={16} />
          Сумму
        </button>
      </div>
      {terms && (
        <p>
          <b>Условия продавца:</b> {terms}
        </p>
      )}
      {isWaiting && (
        <p className={css.exactly}>
          Переведите ровно {amount} по условиям продавца. Если в них не сказано иное — ничего не пишите в комментарии к
          переводу.
        </p>
      )}
    </section>
  )
}

function Summary({ order, role }: { order: P2POrder; role: P2PRole }) {
  const isSeller = role === "operator"
  const isCompleted = order.status === "completed"
  // A completed order shows what was credited, any other the agreed amount.
  const coins = `${fmtVlm(isCompleted ? creditedCoins(order) : order.amount_usdt)} ${COIN}`
  // Either part may be missing: a name without a bank gives just the name, and with neither the
  // string is empty and the row is left out below.
  const payer = [order.payer?.name, order.payer?.bank].filter(Boolean).join(" · ")
  const coinsLabel = isCompleted ? (isSeller ? "Продано" : "Получено") : isSeller ? "Вы продаёте" : "Вы получите"
  const facts = [
    { label: isSeller ? "Вам переведут" : "Перевести", value: fmtRubExact(order.pay_total_rub) },
    { label: coinsLabel, value: coins },
    {
      label: "Курс Rapira · процент продавца",
      value: `${order.rub_per_usdt ? `${fmtVlm(order.rub_per_usdt, 6)} ₽` : "—"} · ${fmtVlm(order.percent)}%`,
    },
  ]
  // Rows appear in the order they are pushed, after the three fixed ones above.
  const add = (label: string, value: string) => void facts.push({ label, value })
  if (isSeller && order.frozen > 0) add("Заморожено под сделку", `${fmtVlm(order.frozen)} ${COIN}`)
  if (payer) add("Отправитель", payer)
  const seller = order.operator.user.username
  if (role === "customer" && seller) add("Продавец", `@${seller}`)
  const buyer = order.buyer?.username
  // Three cases for the seller: a buyer with a username is shown by it, a buyer record without one
  // counts as a deleted account, and no buyer record at all means a shop's customer.
  if (isSeller) add("Покупатель", buyer ? `@${buyer}` : order.buyer ? "удалённый аккаунт" : "покупатель магазина")
  add("Создана", formatDealTime(order.created_at))
  return <Facts className={`card ${css.summary}`} of={facts} />
}
