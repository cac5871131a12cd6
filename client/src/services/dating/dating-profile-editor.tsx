/*
 * Edits the reader's own dating profile: photos, card fields, switches and its deletion.
 * Everything shown comes from `dating.me`, and each request goes through `dating.change`, whose
 * callback gets the current state and returns the next one. Photos and switches are sent at once,
 * while card fields gather in `cardDraft` until they are saved. Photo URLs are kept outside this
 * state, so they are revoked separately once the service has deleted the photos.
 */
import type { DatingFacts, DatingMe, DatingPhotoReply, DatingProfile, DatingSwitches } from "@contract/dating.ts"
import { type ReactNode, useState } from "react"
import { tellFailure, useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { compressPhoto } from "@/core/media/pictures.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { askConfirm, Field, Icon, IconBtn, Row, Segments, Sheet, Spinner, Toggle, useToast } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { ProfileGeoStatus } from "../profile/profile-geo-status.tsx"
import { DatingCard } from "./dating-card.tsx"
import { DatingPhoto } from "./dating-photo.tsx"
import css from "./editor.module.css"
import forms from "./forms.module.css"
import { choicesOf, cityText, DATING_GENDERS, DATING_GOALS, DATING_HABITS, DATING_KIDS, nameWithAge } from "./labels.ts"
import { revokeDatingPhoto } from "./photos.ts"
import { type CardForm, type Dating, fetchDatingMe } from "./use-dating.ts"

interface Props {
  dating: Dating
  onOpenPrefs: () => void
  onOpenProfile: () => void
}

/**
 * One address for three requests: PUT with the card fields, PUT with a single switch, and DELETE
 * for the whole profile.
 */
const PATH = "/api/dating/me"
/**
 * The tile for adding disappears at this number.
 */
const MOST_PHOTOS = 6
/**
 * Applied when saving, not while typing: the field may hold more for a while.
 */
const MOST_INTERESTS = 10
const LONGEST_ABOUT = 300
/** Blockers that go once gender and city are filled in. */
const IN_PROFILE = ["PROFILE_INCOMPLETE", "NO_GENDER", "NO_CITY"]
const WANTED = { f: "женщин", m: "мужчин", any: "всех" }
const PLACES = { city: "мой город", country: "вся страна", any: "везде" }

/**
 * Gender, city and age belong to the user's general profile and are only shown here. That is why
 * blockers about them lead to `onOpenProfile`, and why `ProfileGeoStatus` asks for a reload after
 * a change. Switches and deletion need a profile to exist; photos can be added before there is
 * one.
 */
export function DatingProfileEditor({ dating, onOpenPrefs, onOpenProfile }: Props) {
  const { me, change, reload } = dating
  const { blockers, user, profile, prefs } = me
  const [remove, isRemoving] = useAction(async () => {
    const question = {
      title: "Удалить анкету?",
      text: "Фото и предпочтения будут удалены. Матчи и чаты останутся.",
      confirmLabel: "Удалить",
      danger: true,
    }
    if (!(await askConfirm(question))) return
    // The photos are taken from the state at the time of the request, not from the render in which
    // the button was pressed.
    await change(async ({ photos }) => {
      await api(PATH, { method: "DELETE" })
      // Comes after the DELETE: if that fails, the photos still exist and their URLs stay usable.
      for (const { id } of photos) revokeDatingPhoto(id)
      // The answer to DELETE isn't used, and `change` needs a full state, so it is fetched.
      return fetchDatingMe()
    })
  })
  // Falsy without a gender; the filter in the heading then drops it together with its separator.
  const gender = user.gender && DATING_GENDERS[user.gender]
  return (
    <div className={css.page}>
      {blockers.length > 0 && (
        <div className="card">
          <b>Анкета пока не показывается</b>
          {blockers.map(({ code, text }) => (
            <div key={code} className={css.blocker}>
              <span>• {text}</span>
              {IN_PROFILE.includes(code) && (
                <button type="button" className="btn ghost sm" onClick={onOpenProfile}>
                  Открыть профиль
                </button>
              )}
            </div>
          ))}
        </div>
      )}
      <header className={css.head}>
        <h2>{nameWithAge(user.display_name, user.age)}</h2>
        <p>{[gender, cityText(user) || "город не указан", "из профиля"].filter(Boolean).join(" · ")}</p>
        {profile?.verified_at && <span className="chip green">✓ Фото подтверждено</span>}
      </header>
      <Photos dating={dating} />
      <Facts dating={dating} />
      <div className="list">
        <Row
          title="Кого ищу"
          sub={
            prefs ? `${WANTED[prefs.gender]} · ${prefs.age_min}–${prefs.age_max} · ${PLACES[prefs.scope]}` : "не задано"
          }
          right={
            <button type="button" className="btn ghost sm" onClick={onOpenPrefs}>
              Изменить
            </button>
          }
        />
      </div>
      {profile && <Switches dating={dating} profile={profile} />}
      <div>
        <ProfileGeoStatus title="Пол и город" version={user} onChanged={() => void reload()} />
      </div>
      {profile && (
        <button type="button" className="btn danger block" disabled={isRemoving} onClick={() => void remove()}>
          Удалить анкету
        </button>
      )}
    </div>
  )
}

/**
 * Uploading, moving and deleting each end in a new `me`, from which the list is drawn. The order
 * of the array is the order on the card, and the first photo is the main one.
 */
function Photos({ dating }: { dating: Dating }) {
  const { me, change } = dating
  const { photos, profile } = me
  const toast = useToast()
  const once = useOneEffect()

  const [add, isAdding] = useAction(async (file: File) => {
    // Kept to see by identity, after the upload, whether the state was replaced meanwhile. If it
    // is still the same object, the answer of the upload can be used; otherwise a fresh state is
    // fetched.
    const before = dating.me
    // The file's name and size tell one upload from another, and the key that `once` supplies goes
    // with the request. This `me` is the one from the answer and hides the outer one.
    const { me } = await once(
      [file.name, file.size],
      (idemKey, formData) => api<DatingPhotoReply>("/api/dating/photos", { method: "POST", formData, idemKey }),
      async () => {
        // Built in a callback, so compressing is part of the guarded upload and not of the render
        // or the file choice.
        const form = new FormData()
        form.set("photo", await compressPhoto(file))
        return form
      },
    ).catch((error) => {
      // The photo may have been saved although its answer was lost: whoever doesn't see it picks it again.
      void change(() => fetchDatingMe()).catch(() => {})
      // Thrown on so that the action still fails and the success message isn't reached. The
      // refresh above runs on its own, and its failure is swallowed so that it can't take the
      // place of this error.
      throw error
    })
    // An upload takes its time: what was changed meanwhile is not in its answer.
    await change(async (now) => (now === before ? me : fetchDatingMe()))
    toast("Фото добавлено", "success")
  })

  // Not `useAction`: of two quick presses both count, one after the other.
  const save = async (request: (now: DatingMe) => Promise<DatingMe>) => {
    try {
      // Moves and deletions both may change the main photo, so the notice about the lost badge is
      // given here for both.
      const { verification_dropped } = await change(request)
      if (verification_dropped) toast("Главное фото изменилось — бейдж «проверено» снят")
    } catch (error) {
      // The error ends here: callers start `save` with `void` and wouldn't catch it.
      tellFailure(toast, error)
    }
  }
  // Swaps a photo with its neighbour, earlier for -1 and later for 1.
  const move = (id: string, by: 1 | -1) =>
    save(async (now) => {
      // Read from `now` when the request runs: a second quick press then starts from the order the
      // first one left, not from the one on the screen.
      const ids = now.photos.map((photo) => photo.id)
      const from = ids.indexOf(id)
      const other = ids[from + by]
      // Both checks are needed. At the ends the neighbour is undefined, but for a photo that is
      // gone `from` is -1, and -1 + 1 = 0 would find the first photo. Returning `now` leaves the
      // state alone without a request.
      if (from < 0 || other === undefined) return now
      // `with` copies, so `ids` stays intact. For a, b, c with b moved by 1: putting c at 1 gives
      // a, c, c, then b at 2 gives a, c, b.
      const order = ids.with(from, other).with(from + by, id)
      return api<DatingMe>("/api/dating/photos/order", { method: "POST", body: { ids: order } })
    })
  const remove = (id: string) =>
    save(async () => {
      const next = await api<DatingMe>(`/api/dating/photos/${encodeURIComponent(id)}`, { method: "DELETE" })
      // Only after the service has deleted it; a failed request skips this and the picture stays
      // visible.
      revokeDatingPhoto(id)
      return next
    })

  return (
    <section>
      <ul className={css.photos}>
        {photos.map(({ id }, index) => {
          // The badge belongs to the photo that was verified, wherever it stands. When that is
          // also the first one, "✓ подтверждено" wins over "главное".
          const isVerified = profile?.verified_at && profile.verified_photo_id === id
          return (
            <li key={id}>
              <DatingPhoto id={id} watermark={false} />
              {(isVerified || index === 0) && (
                <span className={css.badge}>{isVerified ? "✓ подтверждено" : "главное"}</span>
              )}
              <div className={css.tools}>
                <IconBtn
                  name="back"
                  size={18}
                  title="Раньше"
                  disabled={index === 0}
                  onClick={() => void move(id, -1)}
                />
                <IconBtn name="trash" size={18} title="Удалить" onClick={() => void remove(id)} />
                <IconBtn
                  name="chevron"
                  size={18}
                  title="Позже"
                  disabled={index === photos.length - 1}
                  onClick={() => void move(id, 1)}
                />
              </div>
            </li>
          )
        })}
        {photos.length < MOST_PHOTOS && (
          <li>
            <label className={css.add}>
              <input type="file" accept="image/*" disabled={isAdding} onChange={onFiles(([file]) => void add(file))} />
              {isAdding ? <Spinner size={22} /> : <Icon name="plus" size={26} />}
              Добавить
            </label>
          </li>
        )}
      </ul>
      <p className="hint">
        1–6 фото, первое — главное: на нём должно быть видно лицо. Фото не проверяются и видны сразу. Откровенные снимки
        запрещены правилами — по жалобам их удалят, а анкету могут скрыть. Фото видны только участникам Знакомств и
        помечены знаком смотрящего.
      </p>
    </section>
  )
}

/**
 * Turns the saved facts into what the inputs hold: interests ["горы", "кофе"] become "горы, кофе"
 * and a height of 180 becomes "180". No profile or no height gives empty fields, so the inputs are
 * controlled from the start.
 */
const formOf = (profile: Partial<DatingFacts> | null): CardForm => {
  const { about = "", goal = null, interests = [], height, kids = null, smoke = null, alcohol = null } = profile ?? {}
  return { about, goal, interests: interests.join(", "), height: String(height ?? ""), kids, smoke, alcohol }
}

/**
 * Splits at commas, semicolons and line breaks and drops empty pieces: "горы, , кофе;кино" gives
 * горы, кофе, кино. Repeated interests are kept.
 */
const interestsIn = (text: string) =>
  text
    .split(/[,;\n]/)
    .map((interest) => interest.trim())
    .filter(Boolean)

/**
 * The way back from `formOf`. An empty height has to be caught before `Number`, which would make 0
 * of it. Interests aren't cut to the limit here.
 */
const factsOf = ({ interests, height, ...form }: CardForm): DatingFacts => ({
  ...form,
  interests: interestsIn(interests),
  height: height ? Number(height) : null,
})

/**
 * The form is the saved card with the unsaved changes laid over it. Only changed fields are in the
 * draft, so a new `me` shows through in the others.
 */
function Facts({ dating: { me, change, cardDraft } }: { dating: Dating }) {
  const toast = useToast()
  // The changed fields, a function that adds to them, and one that removes those equal to the
  // given form. The draft belongs to `dating`, not to this component.
  const [typed, keep, drop] = cardDraft
  const [isPreviewed, setPreviewed] = useState(false)
  const saved = formOf(me.profile)
  // The order matters: typed values must win over saved ones.
  const form = { ...saved, ...typed }
  const { about, goal, interests, height, kids, smoke, alcohol } = form
  const set = (next: Partial<CardForm>) => {
    keep(next)
    // Fields that are equal to the saved ones are no changes.
    drop(saved)
  }
  // Comparing the texts works because `form` starts from `saved` and so has its keys in the same
  // order. An empty draft is settled without the comparison.
  const isChanged = Object.keys(typed).length > 0 && JSON.stringify(form) !== JSON.stringify(saved)

  // `form` is the one from the press. Dropping by it after the answer removes just the fields that
  // still equal what was sent, so words typed during the request stay in the draft.
  const [save, isSaving] = useAction(async () => {
    const facts = factsOf(form)
    // Of twelve typed interests the first ten are sent.
    const body = { ...facts, interests: facts.interests.slice(0, MOST_INTERESTS) }
    await change(() => api<DatingMe>(PATH, { method: "PUT", body }))
    // The fields show what the service has made of them.
    drop(form)
    toast("Анкета сохранена", "success")
  })
  const submit = inPage(() => void save())
  // Puts the unsaved form together with the user's data, so the card can be looked at before
  // saving and without a request. It shows all typed interests, even those beyond the limit, and
  // sets the last activity to this moment.
  const preview = (): DatingProfile => {
    const { id, display_name, age, city, city_temporary } = me.user
    return {
      ...factsOf(form),
      user_id: id,
      display_name,
      age,
      city,
      city_temporary,
      photos: me.photos.map((photo) => photo.id),
      verified: Boolean(me.profile?.verified_at),
      last_active_at: new Date().toISOString(),
    }
  }

  return (
    <form className={forms.form} onSubmit={submit}>
      <Field label={`О себе · ${about.length}/${LONGEST_ABOUT}`}>
        <textarea
          className="input"
          rows={4}
          maxLength={LONGEST_ABOUT}
          placeholder="Пара честных строк — анкеты с текстом получают больше матчей"
          value={about}
          onChange={({ target }) => set({ about: target.value })}
        />
      </Field>
      <div className={forms.group}>
        <span>Цель</span>
        <Segments
          label="Цель"
          choices={choicesOf(DATING_GOALS)}
          value={goal ?? undefined}
          onChange={(key) => set({ goal: key })}
        />
      </div>
      <Field label="Интересы (через запятую, до 10)">
        <input
          className="input"
          placeholder="горы, кофе, кино"
          value={interests}
          onChange={({ target }) => set({ interests: target.value })}
        />
      </Field>
      <div className={forms.pair}>
        <Field label="Рост, см">
          <input
            className="input"
            type="number"
            min={120}
            max={230}
            value={height}
            onChange={({ target }) => set({ height: target.value })}
          />
        </Field>
        <Choice label="Дети" table={DATING_KIDS} value={kids} onChange={(key) => set({ kids: key })} />
        <Choice label="Курение" table={DATING_HABITS} value={smoke} onChange={(key) => set({ smoke: key })} />
        <Choice label="Алкоголь" table={DATING_HABITS} value={alcohol} onChange={(key) => set({ alcohol: key })} />
      </div>
      <button type="submit" className="btn primary block" disabled={isSaving || !isChanged}>
        {isSaving ? <Spinner size={18} /> : me.profile ? "Сохранить" : "Создать анкету"}
      </button>
      <button type="button" className="btn ghost block" onClick={() => setPreviewed(true)}>
        Как меня видят
      </button>
      <Sheet open={isPreviewed} tall title="Так вас видят" onClose={() => setPreviewed(false)}>
        <DatingCard card={preview()} showIntro={false} />
      </Sheet>
    </form>
  )
}

/**
 * Each key of `table` carries two texts, one for the card and one for the option in the list.
 */
interface ChoiceProps<K extends string> {
  label: string
  table: Record<K, [card: string, option: string]>
  value: K | null
  onChange: (key: K | null) => void
}

/**
 * A select knows only strings, so null is shown as the empty option «—» and choosing that option
 * gives null again.
 */
function Choice<K extends string>({ label, table, value, onChange }: ChoiceProps<K>) {
  return (
    <Field label={label}>
      <select
        className="input"
        value={value ?? ""}
        onChange={({ target }) => onChange((target.value || null) as K | null)}
      >
        <option value="">—</option>
        {choicesOf(table).map(({ key, label }) => (
          <option key={key} value={key}>
            {label}
          </option>
        ))}
      </select>
    </Field>
  )
}

/**
 * Each switch is sent alone as soon as it is pressed. The first row is turned round: its toggle is
 * on while `active` is false, so switching the pause on sends `active: false`.
 */
function Switches({ dating, profile }: { dating: Dating; profile: DatingSwitches & { plus: boolean } }) {
  const toast = useToast()
  /** Switches that were pressed and have no answer yet: the next press goes on from them. */
  const [pressed, setPressed] = useState<Partial<DatingSwitches>>({})
  // A press that awaits its answer hides the saved value, so the toggle moves at once.
  const { active, hide_from_contacts, incognito } = { ...profile, ...pressed }

  const set = async (next: Partial<DatingSwitches>) => {
    setPressed((old) => ({ ...old, ...next }))
    try {
      // Success and failure both go on below. After a failure the mark is removed too, and the
      // toggle falls back to the saved value.
      await dating.change(() => api<DatingMe>(PATH, { method: "PUT", body: next }))
    } catch (error) {
      tellFailure(toast, error)
    }
    // Callers pass exactly one switch; only the first key is looked at.
    const [name] = Object.keys(next) as [keyof DatingSwitches]
    // The mark goes only if it still holds this call's value. Pressed on and then off, the switch
    // has the mark false when the answer to "on" comes: true isn't false, so the mark stays for
    // the second answer to remove.
    setPressed(({ [name]: last, ...rest }) => (last === next[name] ? rest : { ...rest, [name]: last }))
  }
  const row = (title: ReactNode, sub: string, checked: boolean, change: (on: boolean) => void, disabled = false) => (
    <Row title={title} sub={sub} right={<Toggle checked={checked} disabled={disabled} onChange={change} />} />
  )
  return (
    <div className="list">
      {row("Пауза анкеты", "Вас никто не видит, матчи и чаты остаются", !active, (on) => void set({ active: !on }))}
      {row(
        "Скрыть от контактов",
        "Люди из ваших контактов не увидят анкету, и вы — их",
        hide_from_contacts,
        (on) => void set({ hide_from_contacts: on }),
      )}
      {row(
        <>Инкогнито {!profile.plus && <span className="chip">Знакомства+</span>}</>,
        "Вас видят только те, кого лайкнули вы",
        incognito,
        (on) => void set({ incognito: on }),
        // It stays on when the subscription ends: nobody is shown to everybody unasked.
        !profile.plus && !incognito,
      )}
    </div>
  )
}
