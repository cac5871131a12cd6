/*
 * Shows a moderator one disputed order with both parties, their records and the chat, and takes
 * the decision on it. The case is loaded and polled at the top, then handed down; the parts below
 * keep no copy of the order. A sent chat message is merged into the loaded data at once. A
 * decision or review is first confirmed, then sent, and afterwards the case is loaded again
 * whether it succeeded or not. The state of the fresh order then chooses between the form for a
 * decision, the form for a review, and neither.
 */
import type { CaseDecision, P2PCaseInfo } from "@contract/p2p.ts"
import { type ReactNode, useEffect, useRef, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useDraft } from "@/core/hooks/use-draft.ts"
import { useGone } from "@/core/hooks/use-gone.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, askConfirm, Field, Layer, Modal, Row, Screen, Toggle, useToast, Waiting } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { fmtCoin, fmtRubExact, fmtVlm } from "@/wallet/shared/money.ts"
import { BackButton } from "./back-button.tsx"
import css from "./case-screen.module.css"
import { accountAge, atStake, decisionQuestion, halvesOf, requisitesBank } from "./case-texts.ts"
import { DealChat } from "./deal-chat.tsx"
import { isModerated, SENDERS, stateLabel, withMessage } from "./order-texts.ts"
import { formatDealTime } from "./order-times.ts"
import { showDeal } from "./shared/shown-deals.ts"

interface Props {
  /** Id of the order. */
  id: number
  /**
   * Serves the button in place as well as the window's close and its header.
   */
  onBack: () => void
  /** A window of its own above the app; else in place, below a way back. */
  asScreen?: boolean
  /**
   * Used only in place.
   */
  backLabel?: string
}

const MODERATOR = "moderator"
const EVERY_MS = 8000
/**
 * From this length on the heading adds a plus: 19 earlier deals read "19", 20 read "20+".
 */
const MAX_HISTORY = 20

/** All that a moderator decides a dispute by, and the decision. */
export function P2PCaseScreen({ id, onBack, asScreen, backLabel = "Назад" }: Props) {
  // The polling brings in new messages and changes of state while the moderator reads, so the
  // order can change under an open form.
  const { data, error, reload, setData } = useLoad(
    (signal) => api<P2PCaseInfo>(`/api/p2p/mod/orders/${id}`, { signal }),
    [id],
    { every: EVERY_MS },
  )
  // What showDeal returns becomes the cleanup of the effect, run when another order is shown or
  // the screen goes.
  useEffect(() => showDeal(id), [id])
  // A dispute can open by itself, over whatever sheet the person has open.
  const [level] = useState(() => levelAbove(LEVELS.case))
  // The id from the props stands in until the order is loaded.
  const title = `Спор #${data?.order.id ?? id}`
  // Undefined before the first load; the heading in place filters it out, so no lone separator
  // appears.
  const subtitle = data && `${fmtRubExact(data.order.pay_total_rub)} · ${stateLabel(data.order.status).label}`
  // Case exists only when data does, which is why the `old!` in onSent holds. Data already loaded
  // stays on the screen even if a later poll fails with an error.
  const content = data ? (
    <Case {...data} onChanged={reload} onSent={(message) => setData((old) => withMessage(old!, message))} />
  ) : (
    <Waiting error={error} onRetry={reload} />
  )
  // Both frames hold the same content; only the way back and the heading differ.
  if (!asScreen) {
    return (
      <>
        <BackButton label={backLabel} onClick={onBack} />
        <h2 className={css.title}>{[title, subtitle].filter(Boolean).join(" · ")}</h2>
        {content}
      </>
    )
  }
  // One level serves both the style and the Modal. It is fixed when the component mounts, so later
  // renders don't move the window.
  return (
    <Layer>
      <Modal
        className={`case-screen ${css.window}`}
        style={{ zIndex: level }}
        label={title}
        level={level}
        onClose={onBack}
      >
        <Screen title={title} subtitle={subtitle} bodyClass="pad" onBack={onBack}>
          {content}
        </Screen>
      </Modal>
    </Layer>
  )
}

interface CaseProps extends P2PCaseInfo {
  /**
   * Loads the case again; Verdict awaits it after a success.
   */
  onChanged: () => Promise<void>
  /**
   * Adds a sent message without waiting for the next poll.
   */
  onSent: (message: P2PCaseInfo["messages"][number]) => void
}

/**
 * Lays out the facts in one column and the chat in the other. The chat gets an altered copy of the
 * order, whose `can` holds nothing but the right to write; Verdict gets the order as loaded, since
 * its choices depend on the real status and rights.
 */
function Case({ order, sides, customer_history: history, duplicates, messages, onChanged, onSent }: CaseProps) {
  const { id, requisites, operator, merchant, status } = order
  const path = `/api/p2p/mod/orders/${id}`
  // Terms of blanks only count as none.
  const terms = operator.terms?.trim()
  // Several files can match the same order, so each number is named once: matches in 12, 12 and 15
  // give "#12, #15".
  const doubles = [...new Set(duplicates.map(({ order_id }) => `#${order_id}`))]
  // The note on the outcome shows only for a completed or cancelled order. The paths for files and
  // messages both build on the moderator's path, not on one of the parties'.
  return (
    <div className={css.case}>
      <div className={css.column}>
        <section className="card">
          <div className={css.head}>
            <span className={cls("chip", status === "disputed" ? "red" : "amber")}>{stateLabel(status).label}</span>
            {order.mod_invited && <span className="chip red">позвали модератора</span>}
            <span className={css.kind}>
              {order.kind === "proc" ? `магазин: ${merchant?.name ?? "—"}` : "покупка в приложении"}
            </span>
          </div>
          <Facts of={orderFacts(order)} />
          {order.dispute?.note && <p>«{order.dispute.note}»</p>}
          {order.resolution_note && (status === "completed" || status === "cancelled") && (
            <p className="hint">{order.resolution_note}</p>
          )}
        </section>
        <section className="card">
          <b>Реквизиты продавца{requisitesBank(requisites ?? {})}</b>
          <pre className={css.details}>
            {requisites
              ? [requisites.details, requisites.holder && `Получатель: ${requisites.holder}`].filter(Boolean).join("\n")
              : "—"}
          </pre>
        </section>
        <section className="card">
          <b>Условия продавца · на момент сделки</b>
          <p>{terms || "Продавец не указал особых условий."}</p>
          <span className="hint">Покупатель согласился с ними перед оплатой.</span>
        </section>
        <Buyer buyer={sides.buyer} />
        <Seller seller={sides.seller} />
        {history.length > 0 && (
          <section className="card">
            <b>
              Другие сделки покупателя · {history.length}
              {history.length >= MAX_HISTORY && "+"}
            </b>
            <Facts
              of={history.map((order) => ({
                label: `#${order.id} · ${fmtRubExact(order.fiat_total)}`,
                value: `${stateLabel(order.status).label}${order.dispute_at ? " · был спор" : ""}`,
                look: order.dispute_at ? "amber" : undefined,
              }))}
            />
          </section>
        )}
        {doubles.length > 0 && (
          <p className="notice">
            <b>Этот же файл уже приложен в другой сделке</b> {doubles.join(", ")} — проверьте, не показывают ли один чек
            дважды
          </p>
        )}
        <Verdict order={order} onChanged={onChanged} />
      </div>
      <div className={cls(css.column, css.talk)}>
        <h2 className="section-h">Переписка по сделке · чеки и выписки</h2>
        <DealChat
          // A moderator may always write.
          order={{ ...order, status: "disputed", can: { chat: true } }}
          role={MODERATOR}
          messages={messages}
          onSent={onSent}
          filePath={(messageId) => `${path}/files/${messageId}`}
          sendPath={`${path}/messages`}
        />
      </div>
    </div>
  )
}

/**
 * Builds the rows for the table: first those that each order has, with a dash or words where a
 * value is missing, then those that depend on its state.
 */
function orderFacts(order: P2PCaseInfo["order"]) {
  const { payer, dispute, confirm_due_at, rub_per_usdt: rate } = order
  const facts: { label: string; value: ReactNode }[] = [
    { label: "Покупатель переводит", value: fmtRubExact(order.pay_total_rub) },
    { label: "Заказ · монеты", value: `${fmtRubExact(order.amount_rub)} · ${fmtCoin(order.amount_usdt)}` },
    { label: "Курс Rapira · процент", value: `${rate ? `${fmtVlm(rate, 6)} ₽` : "—"} · ${fmtVlm(order.percent)}%` },
    { label: "Заморожено сейчас", value: fmtCoin(order.frozen) },
    {
      label: "Отправитель (со слов покупателя)",
      value: [payer?.name, payer?.bank].filter(Boolean).join(" · ") || "—",
    },
    {
      label: "Создана · оплата отмечена",
      value: `${formatDealTime(order.created_at)} · ${order.paid_at ? formatDealTime(order.paid_at) : "не отмечена"}`,
    },
  ]
  // Orders without a dispute can get here too; they have no row for who opened it.
  if (dispute) {
    // Parts that don't apply are false or empty and are filtered out before joining, so the
    // separators stay right: a dispute that is not about a late payment gives just the opener and
    // the time.
    const parts = [
      SENDERS[dispute.opened_by] ?? "—",
      dispute.kind === "late" && "поздняя оплата",
      dispute.at && formatDealTime(dispute.at),
    ]
    facts.push({ label: "Спор открыл", value: parts.filter(Boolean).join(" · ") })
  }
  // The deadline counts only while the order is paid and unconfirmed; in another status it is left
  // out even if the order still carries it.
  if (confirm_due_at && order.status === "paid") {
    facts.push({ label: "Продавцу подтвердить до", value: formatDealTime(confirm_due_at) })
  }
  return facts
}

/**
 * The fields that buyer and seller have in common, so either can be passed whole as `counts`.
 */
type Counts = Pick<NonNullable<P2PCaseInfo["sides"]["buyer"]>, "deals" | "completed" | "disputes" | "disputes_lost">

/** One of the two, with how their deals have gone so far. */
function CaseSide({ title, counts, children }: { title: string; counts?: Counts; children: ReactNode }) {
  // Without counts the whole line is left out. For lost disputes a missing number shows a dash and
  // 0 shows as 0, neither in red; hence the Boolean around a value that may be undefined.
  return (
    <section className="card">
      <b>{title}</b>
      {children}
      {counts && (
        <p className={css.counts}>
          <span>{counts.deals} сделок</span>
          <span>{counts.completed} успешно</span>
          <span className={cls(counts.disputes > 0 && css.amber)}>{counts.disputes} споров</span>
          <span className={cls(Boolean(counts.disputes_lost) && css.red)}>{counts.disputes_lost ?? "—"} проиграно</span>
        </p>
      )}
    </section>
  )
}

function Person({ user, about }: { user: NonNullable<P2PCaseInfo["sides"]["seller"]>["user"]; about: string }) {
  // An empty or missing username falls back to the display name, then without the @.
  return (
    <div className={css.person}>
      <Avatar user={user} size={32} />
      <span>
        <b>{user.username ? `@${user.username}` : user.display_name}</b>
        <span className="hint">{about}</span>
      </span>
    </div>
  )
}

/**
 * Tells three cases apart: no data at all, a user of the app, and a shop's customer, who has no
 * user here and is described by shop, address and number of devices. The card stays in all three.
 */
function Buyer({ buyer }: Pick<P2PCaseInfo["sides"], "buyer">) {
  return (
    <CaseSide title="Покупатель" counts={buyer}>
      {!buyer ? (
        <p>нет данных</p>
      ) : buyer.user ? (
        <Person
          user={buyer.user}
          about={`аккаунт ${accountAge(buyer.since)}${buyer.blocked ? " · заблокирован в P2P" : ""}`}
        />
      ) : (
        <p>
          Покупатель магазина{buyer.shop && ` «${buyer.shop}»`} · IP {buyer.ip ?? "—"} · устройств{" "}
          {buyer.devices ?? "—"}
        </p>
      )}
    </CaseSide>
  )
}

function Seller({ seller }: Pick<P2PCaseInfo["sides"], "seller">) {
  // Unlike the buyer's card, this one disappears when there is no data.
  if (!seller) return null
  const { success_pct, overdue, balance, listing, with_this_buyer: together } = seller
  // A success rate of 0 shows as "0%", only a missing one as a dash. The row for deals with this
  // same buyer is left out when there were none.
  return (
    <CaseSide title="Продавец" counts={seller}>
      <Person
        user={seller.user}
        about={`аккаунт ${accountAge(seller.since)} · ${seller.status === "active" ? "активен" : "отключён"}`}
      />
      <Facts
        of={[
          { label: "Успешных сделок", value: success_pct === undefined ? "—" : `${success_pct}%` },
          { label: "Просрочек", value: overdue },
          { label: "Баланс", value: fmtCoin(balance) },
          { label: "В объявлении", value: fmtCoin(listing) },
          ...(together > 0 ? [{ label: "Сделок с этим покупателем", value: together }] : []),
        ]}
      />
    </CaseSide>
  )
}

/**
 * The ways to go back on a decided order. `path` is both the last part of the request's address
 * and the React key, so it must be unique; `look` is a class of the button and `title` the
 * question asked first. Each entry judges the order by itself, so several can be offered at once:
 * a completed purchase in the app that was decided automatically and then appealed gets both
 * "reverse" and "close-appeal".
 */
const REVIEWS = [
  {
    path: "force-release",
    label: "Провести оплату",
    look: "primary",
    title: "Заморозить монеты у продавца заново и провести оплату покупателю?",
    // Follows the right that came with the order and works nothing out here.
    fits: ({ can }: P2PCaseInfo["order"]) => can.force_release,
  },
  {
    path: "reverse",
    label: "Вернуть монеты продавцу",
    look: "danger",
    title: "Вернуть монеты от покупателя продавцу?",
    // All three must hold: a shop's order, or one that a person decided, can't be reversed this
    // way.
    fits: ({ status, kind, decided_by }: P2PCaseInfo["order"]) =>
      status === "completed" && kind === "buy" && decided_by === "auto",
  },
  {
    path: "close-appeal",
    label: "Оставить решение",
    look: "outline",
    title: "Оставить решение в силе?",
    // Needs a decision to keep, so an order that is in dispute again doesn't get it.
    fits: ({ appealed_by, status }: P2PCaseInfo["order"]) => Boolean(appealed_by) && status !== "disputed",
  },
]

/** Decides what is open, and reviews what was decided. */
function Verdict({ order, onChanged }: Pick<CaseProps, "order" | "onChanged">) {
  const toast = useToast()
  // Path and body together stand for one effect, and the key it hands out goes with the request.
  const once = useOneEffect()
  const gone = useGone()
  // The order's id is part of the key, so a note begun for one dispute doesn't turn up in another.
  // Both forms below write to this same draft.
  const [note, setNote] = useDraft(`p2p_case_${order.id}`)
  // This name and the next are spelled as in the request, so that they can go into the body as
  // they are.
  const [suspend_operator, setSuspend] = useState(false)
  const [block_customer, setBlock] = useState(false)
  // A ref and not state: the cleanup below is made in the first render and would see only the
  // first value of a state, which is false.
  const isDone = useRef(false)
  // The review begins with the words of the decision; after that nobody needs them.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the case is left
  useEffect(() => () => void (isDone.current && setNote("")), [])

  // Shared by decisions and reviews, which differ only in path, body and the words of the toast.
  const [send, busy] = useAction(async (path: string, body: object, done: string) => {
    try {
      await once([path, body], (idemKey) =>
        api(`/api/p2p/mod/orders/${order.id}/${path}`, { method: "POST", body, idemKey }),
      )
    } catch (error) {
      // A decision is mostly refused because the order has changed: it is loaded again.
      void onChanged()
      // Thrown on so that the action counts as failed; the steps below are skipped and the draft
      // of the note stays.
      throw error
    }
    // Set before the reload is awaited, so that leaving the case in the meantime still clears the
    // draft.
    isDone.current = true
    toast(done, "success")
    // Awaited, so the action ends only when the reload has.
    await onChanged()
  })
  const decideCase = async (action: CaseDecision["action"]) => {
    // Takes the frozen sum from the order as it was when the button was pressed. A poll that comes
    // in while the question is open changes neither the question nor what is sent.
    const decision: CaseDecision = { action, frozen: order.frozen, note, suspend_operator, block_customer }
    // Made from the same order and decision as the request, so the coins named in the question
    // match it.
    const question = { ...decisionQuestion(order, decision), until: gone() }
    if (await askConfirm(question)) await send("decide", decision, "Решение принято")
  }
  // Sends the note alone; the two switches belong to a decision and have no part in a review.
  const review = async (path: string, title: string) => {
    if (await askConfirm({ title, confirmLabel: "Да", until: gone() })) await send(path, { note }, "Готово")
  }

  // A function that returns the field, not a component: a component declared in here would be a
  // new type at each render, and the textarea would be rebuilt and lose the focus with every
  // letter.
  const noteField = (label: string, placeholder?: string) => (
    <Field label={label}>
      <textarea
        className="input"
        rows={2}
        maxLength={2000}
        placeholder={placeholder}
        value={note}
        onChange={({ target }) => setNote(target.value)}
      />
    </Field>
  )
  // From here the order is not up for a decision, so only a review is possible. The hooks all
  // stand above this return.
  if (!isModerated(order)) {
    const { can, decided_by, appealed_by } = order
    // No card at all when a release can't be forced, the decision was not automatic and nobody has
    // appealed.
    if (!can.force_release && decided_by !== "auto" && !appealed_by) return null
    return (
      <section className="card">
        {noteField("Пересмотр (обжалование, поздняя оплата)")}
        {REVIEWS.filter(({ fits }) => fits(order)).map(({ path, label, look, title }) => (
          <button
            key={path}
            type="button"
            className={`btn block ${look}`}
            disabled={busy}
            onClick={() => void review(path, title)}
          >
            {label}
          </button>
        ))}
      </section>
    )
  }
  // Null for a shop's order, where a sentence takes the button's place, and when nothing is
  // frozen, where nothing does. An odd millionth goes to the seller: of 5.000001 frozen coins the
  // buyer gets 2.5, the sum on the button, and the seller 2.500001.
  const halves = halvesOf(order)
  // The first button names the order's amount for a shop; for a purchase in the app it names what
  // is frozen, or the order's amount if that is 0. All three buttons share `busy`, so a second
  // decision can't be started while one is being sent.
  return (
    <section className="card">
      <h2>Решение</h2>
      {noteField("Комментарий (увидят обе стороны)", "Например: в выписке продавца есть поступление 575 ₽ в 14:32")}
      <Row
        className={css.switch}
        title="Отключить продавца от P2P"
        right={<Toggle checked={suspend_operator} onChange={setSuspend} />}
      />
      <Row
        className={css.switch}
        title="Заблокировать покупателя в P2P"
        right={<Toggle checked={block_customer} onChange={setBlock} />}
      />
      <button type="button" className="btn primary block" disabled={busy} onClick={() => void decideCase("release")}>
        В пользу покупателя · {fmtCoin(atStake(order))} {order.kind === "proc" ? "магазину" : "покупателю"}
      </button>
      <button type="button" className="btn danger block" disabled={busy} onClick={() => void decideCase("cancel")}>
        В пользу продавца · монеты возвращаются ему
      </button>
      {halves ? (
        <button type="button" className="btn outline block" disabled={busy} onClick={() => void decideCase("split")}>
          50 на 50 · по {fmtCoin(halves.buyer)}
        </button>
      ) : (
        order.kind === "proc" && <p>«50 на 50» нет: заказ магазина оплачивается только целиком.</p>
      )}
    </section>
  )
}
