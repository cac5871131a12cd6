/*
 * Edits the search preferences in a sheet and sends them in one request. The form works on its own
 * copy, so nothing reaches the shared dating state before saving. `dating.change` then carries the
 * request and its answer, and the sheet closes once that has succeeded. Height and children are
 * open to edit only with a plus profile, and only then are they sent.
 */
import type { DatingMe, DatingPrefs } from "@contract/dating.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Segments, Sheet, Spinner } from "@/core/ui/kit.ts"
import css from "./forms.module.css"
import { choicesOf, DATING_GOALS, NO_PREFS } from "./labels.ts"
import type { Dating } from "./use-dating.ts"

interface Props {
  open: boolean
  onClose: () => void
  dating: Dating
}

const GENDERS = choicesOf({ f: "Женщин", m: "Мужчин", any: "Всех" })
const SCOPES = choicesOf({ city: "Мой город", country: "Вся страна", any: "Везде" })
/**
 * A button needs a key, while `goal` and `kids` keep "no matter" as null: the form turns null into
 * this key for display and back on a press. `gender` and `scope` have an "any" of their own, which
 * is sent as it is.
 */
const ANY = "any"
const GOALS = choicesOf({ [ANY]: "Любая", ...DATING_GOALS })
const KIDS = choicesOf({ [ANY]: "Любые", none: "Нет", have: "Есть", want: "Хочет" })
/**
 * Ends of both age sliders.
 */
const [YOUNGEST, OLDEST] = [18, 99]

/**
 * `as const` keeps the names as literal keys, which lets the inputs read `prefs[name]` with its
 * type.
 */
const HEIGHTS = [
  ["height_min", "от"],
  ["height_max", "до"],
] as const

/** Whom the deck deals. */
export function DatingPrefsSheet({ open, ...rest }: Props) {
  return (
    <Sheet open={open} tall title="Кого ищу" onClose={rest.onClose}>
      <PrefsForm {...rest} />
    </Sheet>
  )
}

/**
 * The age sliders can't cross. With 25 to 40, pulling the lower one to 50 gives min(50, 40) = 40,
 * and pulling the upper one to 20 gives max(20, 25) = 25. An emptied height field becomes null and
 * not 0, which means no limit.
 */
function PrefsForm({ onClose, dating }: Omit<Props, "open">) {
  // Saved values lie over the defaults, and missing preferences add nothing to them. This is read
  // once, at mount: a later change of `dating.me` doesn't overwrite what is being edited.
  const [prefs, setPrefs] = useState<DatingPrefs>({ ...NO_PREFS, ...dating.me.prefs })
  // Builds on the latest state, so two changes before a render are both kept.
  const set = (next: Partial<DatingPrefs>) => setPrefs((old) => ({ ...old, ...next }))
  // The defaults cover fields that are absent; a stored null stays null. The body can then be put
  // together without undefined in these three.
  const { gender, age_min, age_max, scope, goal, height_min = null, height_max = null, kids = null } = prefs
  // A missing profile counts as no plus.
  const plus = dating.me.profile?.plus === true

  const [save, isSaving] = useAction(async () => {
    // Without plus the last three keys are left out altogether instead of being sent as null, so
    // the request says nothing about them. Spreading `false` adds no keys.
    const body = { gender, age_min, age_max, scope, goal, ...(plus && { height_min, height_max, kids }) }
    // `onClose` comes after the wait: when the request fails, the sheet stays open with the values
    // in it.
    await dating.change(() => api<DatingMe>("/api/dating/prefs", { method: "PUT", body }))
    onClose()
  })
  const submit = inPage(() => void save())

  return (
    <form className={css.form} onSubmit={submit}>
      <div className={css.group}>
        <span>Пол</span>
        <Segments label="Пол" choices={GENDERS} value={gender} onChange={(key) => set({ gender: key })} />
      </div>
      <div className={css.group}>
        <span>
          Возраст: от {age_min} до {age_max}
        </span>
        <input
          type="range"
          aria-label="Возраст от"
          min={YOUNGEST}
          max={OLDEST}
          value={age_min}
          onChange={({ target }) => set({ age_min: Math.min(target.valueAsNumber, age_max) })}
        />
        <input
          type="range"
          aria-label="Возраст до"
          min={YOUNGEST}
          max={OLDEST}
          value={age_max}
          onChange={({ target }) => set({ age_max: Math.max(target.valueAsNumber, age_min) })}
        />
        <p className="hint">
          Ограничение только одно — не младше 18. Колода взаимная: вы увидите лишь тех, кто сам допускает ваш возраст.
        </p>
      </div>
      <div className={css.group}>
        <span>Где</span>
        <Segments label="Где" choices={SCOPES} value={scope} onChange={(key) => set({ scope: key })} />
      </div>
      <div className={css.group}>
        <span>Цель</span>
        <Segments
          label="Цель"
          choices={GOALS}
          value={goal ?? ANY}
          onChange={(key) => set({ goal: key === ANY ? null : key })}
        />
      </div>
      <fieldset className={cls("card", css.more, !plus && css.dimmed)} disabled={!plus}>
        <b>
          Расширенные фильтры{" "}
          <span className={cls("chip", plus && "green")}>{plus ? "Знакомства+" : "в «Знакомства+»"}</span>
        </b>
        <div className={css.group}>
          <span>Рост, см</span>
          <div className={css.pair}>
            {HEIGHTS.map(([name, label]) => (
              <input
                key={name}
                className="input"
                type="number"
                min={120}
                max={230}
                placeholder={label}
                aria-label={`Рост ${label}`}
                value={prefs[name] ?? ""}
                onChange={({ target }) => set({ [name]: target.value ? Number(target.value) : null })}
              />
            ))}
          </div>
        </div>
        <div className={css.group}>
          <span>Дети</span>
          <Segments
            label="Дети"
            choices={KIDS}
            value={kids ?? ANY}
            onChange={(key) => set({ kids: key === ANY ? null : (key as DatingPrefs["kids"]) })}
          />
        </div>
      </fieldset>
      <button type="submit" className="btn primary block" disabled={isSaving}>
        {isSaving ? <Spinner size={18} /> : "Сохранить"}
      </button>
    </form>
  )
}
