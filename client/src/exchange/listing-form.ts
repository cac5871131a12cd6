/*
 * Turns a seller's listing into text fields, and those fields back into the request that saves it.
 * `formOf` opens the form, with older requisites rewritten by `toTextMethod`, and `requestOf`
 * reads the typed text and gives either a body or errors by field, never both. `limitsOf` supplies
 * the exchange's numbers to both of them and to `dealLadderText`, which explains the seller's
 * limit per deal. Nothing here keeps state: the caller holds the form and must remember whether
 * the amount was touched.
 */
import type { ListingForm, P2PListing, P2PStats, PayMethod } from "@contract/p2p.ts"
import { pluralRu } from "@/core/base/format.ts"
import { fmtRubExact, readSum } from "@/wallet/shared/money.ts"

/** Everything as it was typed. */
export interface MethodFields {
  id?: number
  type: "text"
  bank: string
  holder: string
  details: string
  daily_limit_rub: string
}
/**
 * Numbers stay strings while they are edited, so a half-typed or empty value survives until
 * `requestOf` reads it.
 */
export interface FormFields {
  amount: string
  percent: string
  min_rub: string
  max_rub: string
  terms: string
  about: string
  methods: MethodFields[]
}

export const MAX_METHODS = 10
const MIN_RUB = 500
const DEFAULTS = {
  max_deal_rub: 15_000,
  pay_window_min: 30,
  max_markup_pct: 15,
  min_listing: 10,
  confirm_window_min: 30,
  evidence_min: 120,
  new_operator_max_rub: 5000,
  new_operator_deals: 10,
}

/** The rules of the exchange; what the service doesn't tell is as usual. */
export function limitsOf(stats: P2PStats): typeof DEFAULTS {
  // Missing, null and zero values are dropped here, so they can't overwrite a default; a
  // `max_deal_rub` of 0 thus leaves 15 000.
  const told = Object.entries(stats).filter(([name, value]) => name in DEFAULTS && value)
  return { ...DEFAULTS, ...Object.fromEntries(told) }
}

/**
 * A function rather than a constant, so each form gets an object of its own.
 */
export const emptyMethod = (): MethodFields => ({
  type: "text",
  details: "",
  bank: "",
  holder: "",
  daily_limit_rub: "",
})

/** Requisites of the older kinds as free text, which is all that is edited here. */
export function toTextMethod({ id, type, bank = "", holder = "", details, daily_limit_rub }: PayMethod): MethodFields {
  // `id` is left out altogether when there is none, and otherwise goes back with the request as it
  // came.
  const kept = {
    ...(id !== undefined && { id }),
    type: "text" as const,
    daily_limit_rub: String(daily_limit_rub ?? ""),
  }
  if (type === "text") return { ...kept, bank, holder, details }
  const isSbp = type === "sbp"
  // Older kinds kept the holder and, for `sbp`, the bank apart from the details. Here they become
  // lines: "+7 900" with "Т-Банк" and "Анна С." gives "СБП +7 900", "Т-Банк", "Анна С.". A card's
  // bank isn't repeated in the text, as it stays in `bank`.
  const lines = [isSbp ? `СБП ${details}` : details, isSbp && bank, holder]
  return {
    ...kept,
    bank: bank || (isSbp ? "СБП" : "Карта"),
    holder: "",
    details: lines.filter(Boolean).join("\n"),
  }
}

/** The form as it opens. */
export function formOf(listing: P2PListing | null, stats: P2PStats): FormFields {
  const { max_deal_rub: cap } = limitsOf(stats)
  if (!listing) {
    const sums = { amount: "", percent: "3", min_rub: String(MIN_RUB), max_rub: String(cap) }
    return { ...sums, terms: "", about: "", methods: [emptyMethod()] }
  }
  // A listing that is down with nothing left opens with an empty amount, while one that is up
  // shows even its zero. Both limits are lowered to the present cap: 900 000 under a cap of 300
  // 000 opens as 300 000.
  return {
    amount: listing.listed || listing.sell_left ? String(listing.sell_left) : "",
    percent: String(listing.percent),
    min_rub: String(Math.min(listing.min_fiat, cap)),
    max_rub: String(Math.min(listing.max_fiat, cap)),
    terms: listing.terms ?? "",
    about: listing.about ?? "",
    methods: listing.methods.length ? listing.methods.map(toTextMethod) : [emptyMethod()],
  }
}

type FieldErrors = Partial<Record<"amount" | "percent", string>>

/**
 * What is sent, or what is wrong with it: a sum that can't be read would take the listing down, such a percent would
 * sell without profit. An untouched `amount` is what is left, whatever was sold since the form opened.
 */
export function requestOf(
  form: FormFields,
  { listing, stats, touchedAmount }: { listing: P2PListing | null; stats: P2PStats; touchedAmount: boolean },
): { body: ListingForm } | { errors: FieldErrors } {
  const sell_left = listing?.sell_left ?? 0
  // The number comes from the listing passed in now, not from the text of the form, which may be
  // older. Without a listing the text is read even if untouched.
  const amount = touchedAmount || !listing ? readSum(form.amount) : sell_left
  const percent = readSum(form.percent)
  const errors: FieldErrors = {}
  // Three cases fail: text that can't be read, a touched field left blank, and zero for a listing
  // that isn't up. Zero for one that is up goes through.
  if (amount === null || (touchedAmount && !form.amount.trim()) || (!amount && !listing?.listed)) {
    errors.amount = "Введите сумму"
  }
  // A typed "0" is accepted; blank text is checked apart from what `readSum` makes of it.
  if (percent === null || !form.percent.trim()) errors.percent = "Введите процент"
  if (Object.keys(errors).length) return { errors }
  // Past the errors neither number can be null, hence the `!`. `sell_left` goes along only with an
  // untouched amount. Rounding is needed since 2.3 * 100 is 229.99999999999997 in floating point
  // and has to be sent as 230.
  return {
    body: {
      amount: amount!,
      ...(!touchedAmount && { sell_left }),
      percent_bps: Math.round(percent! * 100),
      min_rub: Number(form.min_rub) || MIN_RUB,
      max_rub: Number(form.max_rub) || limitsOf(stats).max_deal_rub,
      terms: form.terms,
      about: form.about,
      methods: form.methods
        .filter(({ details }) => details.trim())
        .map((method) => ({ ...method, daily_limit_rub: Number(method.daily_limit_rub) || null })),
    },
  }
}

/** How much a seller may take for one deal, and how that grows. */
export function dealLadderText(listing: P2PListing | null, stats: P2PStats): string {
  const { new_operator_max_rub, new_operator_deals } = limitsOf(stats)
  if (!listing) {
    // The first step of the ladder is the newcomer's. With fewer than two steps there is no growth
    // to tell of, so the sentence is built from the limits instead.
    const [first, ...more] = stats.deal_ladder ?? []
    if (!first || more.length === 0) {
      return `Новичок берёт до ${fmtRubExact(new_operator_max_rub)} за сделку, пока не наберёт ${new_operator_deals} сделок.`
    }
    const steps = more.map(
      ({ deals, success_pct, max_rub }) =>
        `от ${deals} ${success_pct ? "успешных " : ""}сделок — до ${fmtRubExact(max_rub)}`,
    )
    return `Сколько можно принять за одну сделку, зависит от опыта и растёт само: новичок — до ${fmtRubExact(first.max_rub)}, ${steps.join(", ")}.`
  }
  const start = `Ваш лимит сейчас — до ${fmtRubExact(listing.deal_cap_rub)} за сделку.`
  const { next_tier: next } = listing
  if (!next) return `${start} Это максимум.`
  const { deals_left, success_pct, max_rub } = next
  // Begins with a blank, so that it can follow either " и" or "Нужно" below; it is empty when the
  // tier asks for no success rate.
  const clean = success_pct ? ` не меньше ${success_pct}% сделок без проигранных споров и просрочек` : ""
  // With deals still to make, the success rate is an added condition. With none left, it is what
  // the seller is told to reach.
  if (deals_left > 0) {
    const left = pluralRu(deals_left, "успешная сделка", "успешные сделки", "успешных сделок")
    return `${start} Ещё ${left}${clean && ` и${clean}`} — и он сам вырастет до ${fmtRubExact(max_rub)}.`
  }
  return `${start} Нужно${clean} — тогда он вырастет до ${fmtRubExact(max_rub)}.`
}
