/*
 * Shows a person's home, temporary city and the privacy of both as rows, and lets them be changed.
 * All changes made here go through one save action: it sends a partial change, puts the returned
 * status in place of the old one and tells the parent. Sheets open only over a loaded status,
 * since they start from its values. The loading, saving and picking helpers are also used by the
 * hub's own profile sheet.
 */
import type { CityPrivacy, ProfileChange, ProfileStatus } from "@contract/profile.ts"
import { useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Chevron, Field, Row, Segments, Sheet, Spinner, useToast } from "@/core/ui/kit.ts"
import { GeoSheet } from "./geo-sheet.tsx"
import css from "./profile.module.css"

const CITY_PRIVACY_OPTIONS: { key: CityPrivacy; label: string }[] = [
  { key: "all", label: "Все" },
  { key: "contacts", label: "Контакты" },
  { key: "nobody", label: "Никто" },
]
/**
 * The keys stay numbers, as the chosen one is sent as the count of days; the labels are text.
 */
const TERMS = [7, 14, 30, 90].map((days) => ({ key: days, label: String(days) }))

export const fetchProfileStatus = (signal?: AbortSignal) => api<ProfileStatus>("/api/profile/status", { signal })
/**
 * Takes just the fields to change, such as the privacy alone, and answers with a whole status.
 */
export const changeProfile = (body: ProfileChange) => api<ProfileStatus>("/api/profile", { method: "PATCH", body })

interface Props {
  title?: string
  /** After every saved change. */
  onChanged: () => void
  /** A new value loads the profile again: it may have been changed elsewhere on the page. */
  version?: unknown
}

/** What the profile tells of where somebody lives, and who sees it. */
export function ProfileGeoStatus({ title = "Профиль", onChanged, version }: Props) {
  const toast = useToast()
  // biome-ignore lint/correctness/useExhaustiveDependencies: loaded anew with it
  const { data: st, error, reload, take } = useLoad(fetchProfileStatus, [version])
  // One value for both sheets, so they can't be open together.
  const [open, setOpen] = useState<"home" | "away" | null>(null)
  const [save, busy] = useAction(async (body: ProfileChange) => {
    const next = await changeProfile(body)
    // The answer already is the new status, so it is handed to the loader instead of being asked
    // for again. This comes before onChanged, so the parent is told last.
    await take(next, next)
    toast("Сохранено", "success")
    onChanged()
  })
  // With the temporary city "Сочи" and the country "RU" this reads "сейчас: Сочи · RU". The
  // temporary city stands in for the home one, and empty parts are dropped together with their
  // separator.
  const place = st && [st.current_city ? `сейчас: ${st.current_city}` : st.city, st.country].filter(Boolean).join(" · ")
  // Used by both sheets. A save that doesn't report success leaves the sheet open with its input.
  const closeAfter = async (body: ProfileChange) => {
    // Another sheet may have been opened meanwhile, and stays.
    if (await save(body)) setOpen((now) => (now === open ? null : now))
  }
  // Without a status the sheets have nothing to start from, so a press on the row tries the load
  // again.
  const press = (what: "home" | "away") => () => (st ? setOpen(what) : void reload())
  return (
    <>
      <h2 className="section-h">{title}</h2>
      <div className="list">
        <Row
          icon="user"
          title="Пол, страна, город"
          sub={
            !st
              ? (error?.message ?? "…")
              : st.complete
                ? place || "Заполнено"
                : "Не заполнено — нужно, чтобы анкету показывали"
          }
          right={st && !st.complete ? <span className="chip amber">заполнить</span> : <Chevron />}
          onClick={press("home")}
        />
        <Row
          icon="mapPin"
          title="Я сейчас в другом городе"
          sub={
            st?.current_city
              ? `${st.current_city} · до ${formatDate(st.current_city_until)}`
              : "Временный город для знакомств и объявлений («поехал в Сочи»)"
          }
          right={<Chevron />}
          onClick={press("away")}
        />
      </div>
      {st && (
        <>
          <h2 className="section-h">Кто видит</h2>
          <div className="list">
            <Row title="Страна и город">
              <Segments
                label="Кто видит страну и город"
                choices={CITY_PRIVACY_OPTIONS}
                value={st.privacy.city}
                disabled={busy}
                onChange={(city) => void save({ privacy: { city } })}
              />
            </Row>
          </div>
          {open === "home" && (
            <GeoSheet title="Профиль" start={geoOf(st)} onClose={() => setOpen(null)} onSave={closeAfter} />
          )}
          {open === "away" && (
            <TemporaryCitySheet
              st={st}
              busy={busy}
              onClose={() => setOpen(null)}
              onSave={(body) => void closeAfter(body)}
            />
          )}
        </>
      )}
    </>
  )
}

/**
 * Picks the three fields of the form. GeoFields sends back all it was started with, so passing the
 * whole status would put its other fields into the change.
 */
export const geoOf = ({ country, city, gender }: ProfileStatus) => ({ country, city, gender })

interface TemporaryProps {
  st: ProfileStatus
  busy: boolean
  onClose: () => void
  onSave: (body: ProfileChange) => void
}

/**
 * Has two ways to save: the form sets a city for a number of days, and the button for going home
 * sends null as the city, without days. The second is offered only while a temporary city is set.
 */
function TemporaryCitySheet({ st, busy, onClose, onSave }: TemporaryProps) {
  // Read once at the start: a status that changes later doesn't overwrite what is typed.
  const [city, setCity] = useState(st.current_city)
  // Must be one of TERMS to appear as chosen. It is also the start when a temporary city is
  // already set: the days left aren't worked out.
  const [days, setDays] = useState(14)
  // " Сочи " with the first choice is sent as "Сочи" and 14. The input's pattern asks for at least
  // one character that isn't a space, so the trimmed city isn't empty.
  const submit = inPage(() => onSave({ current_city: city.trim(), current_city_days: days }))
  return (
    <Sheet open title="Я сейчас в другом городе" onClose={onClose}>
      <form className={css.form} onSubmit={submit}>
        <p className="hint">
          Пока действует, в знакомствах и на доске вы показываетесь в этом городе. Домашний город не меняется.
        </p>
        <Field label="Город" hint={st.country ? undefined : "Сначала укажите страну в профиле"}>
          <input
            className="input"
            value={city}
            maxLength={64}
            placeholder="Сочи"
            required
            pattern=".*\S.*"
            disabled={!st.country}
            onChange={(event) => setCity(event.target.value)}
          />
        </Field>
        <div className={css.group}>
          <span>На сколько дней</span>
          <Segments label="На сколько дней" choices={TERMS} value={days} onChange={setDays} />
        </div>
        <button type="submit" className="btn primary block" disabled={busy || !st.country}>
          {busy ? <Spinner size={18} /> : "Сохранить"}
        </button>
        {st.current_city && (
          <button
            type="button"
            className="btn ghost block"
            disabled={busy}
            onClick={() => onSave({ current_city: null })}
          >
            Вернуться домой ({st.city || "убрать"})
          </button>
        )}
      </form>
    </Sheet>
  )
}
