/*
 * Walks a seller through writing a listing: category (1), its fields (2), terms (3), and then
 * stock, photos and publishing (4). The outer component holds the step and the saved listing, and
 * `Writing` holds the typed form, which it lays over the saved values. Saving in step 3 creates or
 * updates the listing and passes the answer up through `keep`, and then step 4 can open. An
 * existing listing starts at step 3 and has no way back to its category.
 */
import type {
  BoardCategory,
  BoardListing,
  BoardListingReply,
  BoardMeta,
  CategoryField,
  ListingPage,
  ListingRequest,
} from "@contract/board.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useFormDraft } from "@/core/hooks/use-form-draft.ts"
import { type Load, useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Sheet, Toggle, Waiting } from "@/core/ui/kit.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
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

/**
 * The last step. It is shown once there is a saved listing, since stock and photos are sent under
 * a listing's id.
 */
const FINISH = 4
const PATH = "/api/board/listings"

/** A listing is written, saved as a draft, and then gets its stock and photos and is published. */
export function BoardListingEditor({ meta, listing, onClose, onSaved }: Props) {
  // Begins with the listing to edit, or empty for a new one, and then holds the latest answer to a
  // save.
  const [answered, setAnswered] = useState(listing)
  const id = answered?.id
  // Without an id nothing is requested. The first save of a new listing brings the id, and being a
  // dependency it starts the loading from then on.
  const { data, take } = useLoad(
    async (signal) => (id ? (await api<ListingPage>(`${PATH}/${id}`, { signal })).listing : undefined),
    [id],
    { on: ["board:listing"] },
  )
  /** It changes while it stands here: units are sold, or come into stock. */
  const saved = data ?? answered
  // Steps 1 and 2 are skipped for an existing listing, whose category and fields are already
  // chosen.
  const [step, setStep] = useState(listing ? 3 : 1)
  // Both sources of `saved` get the answer: `answered` for the id, and the loaded data because it
  // takes precedence and would otherwise still show the values from before the save.
  const keep = (answer: BoardListingReply) => {
    setAnswered(answer.listing)
    void take(answer, answer.listing)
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
        <Writing meta={meta.data} old={listing} saved={saved} step={step} setStep={setStep} onSaved={keep} />
      )}
    </Sheet>
  )
}

interface WritingProps {
  meta: BoardMeta
  /** What the editor was opened with. */
  old: BoardListing | undefined
  /**
   * The newest known state, which can differ from `old`: for a new listing `old` stays undefined
   * even after the draft is saved.
   */
  saved: BoardListing | undefined
  step: number
  setStep: (step: number) => void
  onSaved: (answer: BoardListingReply) => void
}

function Writing({ meta, old, saved, step, setStep, onSaved }: WritingProps) {
  const [typed, change, drop] = useFormDraft<ListingForm>(`board_listing_${old?.id ?? "new"}`, saved !== undefined)
  // Typed values win over saved ones, and fields nobody typed in follow the listing as it changes.
  // If a sale takes the stock from 5 to 4, an untouched field becomes "4" too.
  const start = formOf(saved)
  const form = { ...start, ...typed }
  // The form keeps just the key of the child category, so the parent is found through its
  // children. An empty key, or one that `meta` does not have, finds nothing.
  const top = meta.categories.find(({ children }) => children?.some(({ key }) => key === form.category))
  const child = top?.children?.find(({ key }) => key === form.category)

  // Shared by `create` and `update`, which tell their requests apart by the first argument: the
  // bare path for a creation, the id with the body for a change.
  const once = useOneEffect()
  /** The words of the first press go out until it is answered: others would make a second listing. */
  const create = (words: ListingRequest) =>
    once(
      PATH,
      async (_, first) => ({ first, ...(await payOnce<BoardListingReply>(PATH, first)) }),
      async () => words,
    )
  const update = ({ id }: BoardListing, body: ListingRequest) =>
    once([id, body], (idemKey) => api<BoardListingReply>(`${PATH}/${id}`, { method: "PATCH", body, idemKey }))

  // Everything after a failed request is skipped: the draft is not dropped and the step stays, so
  // the seller can press again with the same words.
  const [save, busy] = useAction(async () => {
    // `start` comes from the newest saved state, so this asks whether the seller's stock differs
    // from what the listing has now. With 5 saved and "5" in the form the stock is not sent; with
    // "7" it is.
    const isStockTyped = form.stock !== start.stock || form.unlimited !== start.unlimited
    // A new listing has no stock on the service yet, so it sends its own whether it was touched or
    // not.
    const words = requestOf(form, !saved || isStockTyped)
    if (saved) onSaved(await update(saved, words))
    else {
      // `first` is the very object the creation went out with. After a lost answer it can be that
      // of an earlier press, while `made` is the service's reply.
      const { first, ...made } = await create(words)
      // Reported before the update below: if that one fails, the listing is already known by its
      // id, and the next press changes it instead of creating another.
      onSaved(made)
      // Compared by identity, as `requestOf` builds a new object for each press. A different
      // object means the listing was created with older words, so the present ones are sent after
      // it.
      if (first !== words) onSaved(await update(made.listing, words))
    }
    drop(form)
    setStep(FINISH)
  })

  // Without a known category the later steps have no fields to show, so the choice comes first
  // whatever the step is. Choosing a category empties the attributes, because they belong to the
  // fields of the former one.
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
  // The form is inert while a save is running, so what is typed cannot drift away from what was
  // sent.
  return (
    <form className={`${css.page} ${editorCss.step}`} inert={busy} onSubmit={inPage(() => void save())}>
      <ListingTerms form={form} change={change} fees={meta.fees} isSaved={saved !== undefined} />
      <div className={editorCss.buttons}>
        {!old && (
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
  // A category may come without fields. `isFilled` holds for an empty list, so the seller can go
  // straight on.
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

/**
 * Draws one field by its type. A "bool" gives true or false, the others give text, numbers
 * included; a missing value shows as an unset toggle or an empty input.
 */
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
  // Number fields stay text, so a half-typed "1," is not lost. Anything but digits, dot and comma
  // is removed: "12 GB" becomes "12" and "-3" becomes "3".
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
