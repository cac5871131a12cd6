import type { DealRequest, DealTemplate } from "@contract/deals.ts"
import { fromMillionths, millionths } from "@/wallet/shared/money.ts"
import { FIRST_STAGES, type Stage } from "./deal-stages.tsx"
import { parseDealAmount } from "./deal-status.ts"

/** The form as it is typed. */
export interface DealForm {
  seller: string
  /** Key of a template. */
  template: string
  title: string
  terms: string
  amount: string
  staged: boolean
  stages: Stage[]
}

const NO_TEMPLATE = "other"

export const START: DealForm = {
  seller: "",
  template: NO_TEMPLATE,
  title: "",
  terms: "",
  amount: "",
  staged: false,
  stages: FIRST_STAGES,
}

/** What is paid at once: a stage each, or the whole. */
const partsOf = ({ staged, stages, amount }: DealForm) =>
  (staged ? stages.map((stage) => stage.amount) : [amount]).map(parseDealAmount)

export const sumOf = (form: DealForm) => fromMillionths(partsOf(form).reduce((all, part) => all + millionths(part), 0))

export const isFilled = (form: DealForm) => form.title.trim() !== "" && partsOf(form).every((part) => part >= 1)

/** What a template fills in. Words that come from none of them stay. */
export function fromTemplate(form: DealForm, next: DealTemplate, all: DealTemplate[]): Partial<DealForm> {
  if (next.key === NO_TEMPLATE) return { template: next.key }
  const fill = (field: "title" | "terms") =>
    form[field] === "" || all.some((known) => known[field] === form[field]) ? next[field] : form[field]
  return { template: next.key, title: fill("title"), terms: fill("terms") }
}

/** All that both sides agree to beside the sum. */
export function termsOf(form: DealForm, chosen?: DealTemplate): Omit<DealRequest, "seller" | "amount"> {
  const { template, title, terms, staged, stages } = form
  const parts = partsOf(form)
  return {
    title: title.trim(),
    terms: terms.trim() || undefined,
    milestones: staged
      ? stages.map((stage, index) => ({ title: stage.title.trim() || `Этап ${index + 1}`, amount: parts[index]! }))
      : undefined,
    template: template === NO_TEMPLATE ? undefined : template,
    checklist: chosen?.checklist.length ? chosen.checklist : undefined,
  }
}
