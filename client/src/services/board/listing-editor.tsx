import type {
  BoardCategory,
  BoardListing,
  BoardListingReply,
  BoardMeta,
  CategoryField,
  ListingRequest,
} from "@contract/board.ts"
import { useRef, useState } from "react"
import { useFormDraft } from "@/conversation/shared/use-form-draft.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import type { Load } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Sheet, Toggle, Waiting } from "@/core/ui/kit.ts"
import { isUnanswered, payOnce } from "@/wallet/shared/pay.ts"
import css from "./board.module.css"
import editorCss from "./editor.module.css"
import { ListingFinish } from "./listing-finish.tsx"
import { canSave, formOf, isFilled, type ListingForm, requestOf } from "./listing-form.ts"
import { ListingTerms } from "./listing-terms.tsx"

interface Props {
  meta: Load<BoardMeta>
  /** Without one a new listing is written. */
  listing?: BoardListing
  onClose: () => void
  /** Called after everything that was saved. */
  onSaved: () => void
}

const FINISH = 4

/** A listing is written, saved as a draft, and then gets its stock and photos and is published. */
export function BoardListingEditor({ meta, listing, onClose, onSaved }: Props) {
  const [saved, setSaved] = useState(listing ?? null)
  const [step, setStep] = useState(listing ? 3 : 1)
  const keep = (next: BoardListing) => {
    setSaved(next)
    onSaved()
  }
  const title = listing ? "Изменить объявление" : `Новое объявление · шаг ${step} из ${FINISH}`
  return (
    <Sheet open tall title={title} onClose={onClose}>
      {!meta.data ? (
        <Waiting error={meta.error} onRetry={meta.reload} />
      ) : saved && step === FINISH ? (
        <ListingFinish
          listing={saved}
          fees={meta.data.fees}
          onChanged={keep}
          onBack={() => setStep(3)}
          onClose={onClose}
        />
      ) : (
        <Writing
          key={saved?.id ?? "new"}
          meta={meta.data}
          saved={saved}
          step={step}
          setStep={setStep}
          isNew={!listing}
          onSaved={(next) => {
            keep(next)
            setStep(FINISH)
          }}
        />
      )}
    </Sheet>
  )
}

interface WritingProps {
  meta: BoardMeta
  saved: BoardListing | null
  isNew: boolean
  step: number
  setStep: (step: number) => void
  onSaved: (listing: BoardListing) => void
}

function Writing({ meta, saved, isNew, step, setStep, onSaved }: WritingProps) {
  const once = useOneEffect()
  /** What the last press asked for, and what it has made unheard. */
  const tried = useRef<ListingRequest>(null)
  const made = useRef<BoardListing>(null)
  const [typed, change, drop] = useFormDraft<ListingForm>(`board_listing_${saved?.id ?? "new"}`)
  const start = formOf(saved)
  const form = { ...start, ...typed }
  const top = meta.categories.find(({ children }) => children?.some(({ key }) => key === form.category))
  const child = top?.children?.find(({ key }) => key === form.category)

  const [save, busy] = useAction(async () => {
    const hasStock = !saved || form.stock !== start.stock || form.unlimited !== start.unlimited
    const path = "/api/board/listings"
    const body = requestOf(form, hasStock)
    const change = ({ id }: BoardListing) =>
      once([id, body], (idemKey) => api<BoardListingReply>(`${path}/${id}`, { method: "PATCH", body, idemKey }))
    // What is typed outlives the page: saved again after a lost answer, it must not make a second listing, and neither
    // must other words that take the place of those.
    const create = async (): Promise<BoardListingReply> => {
      const first = tried.current && isUnanswered(path, tried.current) ? tried.current : body
      tried.current = first
      const reply = await payOnce<BoardListingReply>(path, first)
      if (JSON.stringify(first) === JSON.stringify(body)) return reply
      made.current = reply.listing
      return change(reply.listing)
    }
    const known = saved ?? made.current
    const { listing } = await (known ? change(known) : create())
    drop(form)
    onSaved(listing)
  })

  if (step === 1 || !top || !child) {
    return (
      <Categories
        categories={meta.categories}
        chosen={form.category}
        onChoose={(category) => change({ category, attrs: {} })}
        onNext={() => setStep(2)}
      />
    )
  }
  if (step === 2) {
    return (
      <Attributes
        top={top}
        child={child}
        attrs={form.attrs}
        onChange={(key, value) => change({ attrs: { ...form.attrs, [key]: value } })}
        onBack={() => setStep(1)}
        onNext={() => setStep(3)}
      />
    )
  }
  return (
    <form className={`${css.page} ${editorCss.step}`} inert={busy} onSubmit={inPage(() => void save())}>
      <ListingTerms form={form} change={change} fees={meta.fees} isSaved={saved !== null} />
      <div className={editorCss.buttons}>
        {isNew && (
          <button type="button" className="btn" onClick={() => setStep(2)}>
            Назад
          </button>
        )}
        <button type="submit" className="btn primary" disabled={busy || !canSave(form)}>
          {busy ? "…" : saved ? "Сохранить" : "Сохранить черновик"}
        </button>
      </div>
    </form>
  )
}

interface CategoriesProps {
  categories: BoardCategory[]
  chosen: string
  onChoose: (category: string) => void
  onNext: () => void
}

function Categories({ categories, chosen, onChoose, onNext }: CategoriesProps) {
  return (
    <div className={`${css.page} ${editorCss.step}`}>
      <p className="hint">
        Доска — только цифровые товары: софт, аккаунты, серверы и хостинг. Остальное автомодерация снимает, три
        нарушения — блокировка на 30 дней.
      </p>
      {categories.map(({ key, title, children = [] }) => (
        <section key={key}>
          <h4 className="section-h">{title}</h4>
          <fieldset className={`chips ${css.wrap}`} aria-label={title}>
            {children.map((category) => (
              <button
                key={category.key}
                type="button"
                aria-pressed={category.key === chosen}
                onClick={() => onChoose(category.key)}
              >
                {category.title}
              </button>
            ))}
          </fieldset>
        </section>
      ))}
      <div className={editorCss.buttons}>
        <button type="button" className="btn primary" disabled={!chosen} onClick={onNext}>
          Далее
        </button>
      </div>
    </div>
  )
}

interface AttributesProps {
  top: BoardCategory
  child: BoardCategory
  attrs: ListingForm["attrs"]
  onChange: (key: string, value: string | boolean) => void
  onBack: () => void
  onNext: () => void
}

function Attributes({ top, child, attrs, onChange, onBack, onNext }: AttributesProps) {
  const fields = child.fields ?? []
  return (
    <div className={`${css.page} ${editorCss.step}`}>
      <p className={css.path}>
        {top.title} → {child.title}
      </p>
      {fields.length === 0 && <p className="hint">У этой категории нет обязательных полей.</p>}
      {fields.map((field) => (
        <Attribute
          key={field.key}
          field={field}
          value={attrs[field.key]}
          onChange={(value) => onChange(field.key, value)}
        />
      ))}
      <div className={editorCss.buttons}>
        <button type="button" className="btn" onClick={onBack}>
          Назад
        </button>
        <button type="button" className="btn primary" disabled={!isFilled(fields, attrs)} onClick={onNext}>
          Далее
        </button>
      </div>
    </div>
  )
}

interface AttributeProps {
  field: CategoryField
  value: string | boolean | undefined
  onChange: (value: string | boolean) => void
}

function Attribute({ field: { label, type, required, options = [] }, value, onChange }: AttributeProps) {
  const name = `${label}${required ? " *" : ""}`
  if (type === "bool") {
    return (
      <div className="list">
        <Row
          title={name}
          sub={required && "Обязательное подтверждение"}
          right={<Toggle checked={value === true} onChange={onChange} />}
        />
      </div>
    )
  }
  const text = String(value ?? "")
  return (
    <Field label={name}>
      {type === "select" && (
        <select className="input" value={text} onChange={({ target }) => onChange(target.value)}>
          <option value="">—</option>
          {options.map((option) => (
            <option key={option}>{option}</option>
          ))}
        </select>
      )}
      {type === "number" && (
        <input
          className="input"
          inputMode="decimal"
          maxLength={20}
          value={text}
          onChange={({ target }) => onChange(target.value.replace(/[^\d.,]/g, ""))}
        />
      )}
      {type === "text" && (
        <input className="input" maxLength={200} value={text} onChange={({ target }) => onChange(target.value)} />
      )}
    </Field>
  )
}
