/*
 * Holds the fields for country, city and gender, without a submit button or state for their
 * values. GeoForm gets the whole value and reports each change as a new whole value, so the owner
 * stays the one source of truth. The country steers the rest: it is suggested from the browser's
 * language, chosen in a searchable sheet, and decides which cities are offered.
 */
import type { CitiesReply, CountryEntry, Gender, ProfileGeo } from "@contract/profile.ts"
import { useEffect, useId, useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Chevron, Empty, Field, Icon, Row, SearchField, Segments, Sheet } from "@/core/ui/kit.ts"
import { FALLBACK_COUNTRIES, findCountries, guessCountry, knownCountries, loadCountries } from "./countries.ts"
import css from "./profile.module.css"

/**
 * Null means that the value may be saved. City and gender are left unchecked, as both are
 * optional.
 */
export const validateGeo = ({ country }: ProfileGeo): string | null => (country ? null : "Выберите страну")

const GENDERS: { key: Gender; label: string }[] = [
  { key: "m", label: "Мужской" },
  { key: "f", label: "Женский" },
  { key: "other", label: "Другой" },
]
const LONGEST_CITY = 64
/**
 * The pause before typed text is sent, so that not each letter becomes a request.
 */
const TYPING_MS = 180

interface Props {
  value: ProfileGeo
  /**
   * Gets the full value, not just the changed field. Picking a country empties the city, which
   * belonged to the former choice; pressing the chosen gender again turns it into null.
   */
  onChange: (next: ProfileGeo) => void
}

/** Country, city and gender. */
export function GeoForm({ value, onChange }: Props) {
  // Until the load ends, the list an earlier form has fetched is used, or an empty one.
  const { data: countries = knownCountries() } = useLoad(loadCountries, [])
  const { country, city, gender } = value
  // biome-ignore lint/correctness/useExhaustiveDependencies: suggested once the countries are there, not again after a change
  useEffect(() => {
    // Waits for a list, which may also be the short fallback, and leaves a country that is already
    // set alone. It depends on the length only, so typing a city doesn't run it again.
    if (!country && countries.length > 0) onChange({ ...value, country: guessCountry() })
  }, [countries.length])

  return (
    <>
      <div className={css.group}>
        <span>Страна</span>
        <CountryPicker
          countries={countries}
          value={country}
          onChange={(code) => onChange({ ...value, country: code, city: "" })}
        />
      </div>
      <Field label="Город" hint="Для знакомств и объявлений рядом. Можно указать позже">
        <CityInput country={country} city={city} onChange={(next) => onChange({ ...value, city: next })} />
      </Field>
      <div className={css.group}>
        <span>Пол (необязательно)</span>
        <Segments
          label="Пол"
          choices={GENDERS}
          value={gender ?? undefined}
          onChange={(key) => onChange({ ...value, gender: key === gender ? null : key })}
        />
      </div>
    </>
  )
}

interface CityProps {
  country: string
  city: string
  onChange: (city: string) => void
}

/**
 * The cities are mere suggestions of a datalist: a name that isn't among them is accepted as
 * typed.
 */
function CityInput({ country, city, onChange }: CityProps) {
  // Ties the input to its datalist by an id that is unique on the page.
  const list = useId()
  // The trimmed text is what the load depends on, so a space at the end starts no new request.
  const typed = city.trim()
  const { data, error } = useLoad(
    async (signal) => {
      // Cities are asked for within a country; without one the field is disabled too.
      if (!country) return []
      // With an empty field there is nothing to wait for, and the request goes out at once.
      if (typed) await sleep(TYPING_MS, signal)
      // Encodes what was typed, so Cyrillic letters, spaces or "&" can't break the query.
      const query = new URLSearchParams({ country, q: typed, limit: "12" })
      return (await api<CitiesReply>(`/api/geo/cities?${query}`, { auth: false, signal })).cities
    },
    [country, typed],
  )
  return (
    <>
      <input
        className="input"
        value={city}
        maxLength={LONGEST_CITY}
        placeholder="Начните вводить…"
        disabled={!country}
        list={list}
        autoComplete="off"
        onChange={(event) => onChange(event.target.value)}
      />
      <datalist id={list}>{!error && data?.map(({ key, name }) => <option key={key} value={name} />)}</datalist>
    </>
  )
}

interface PickerProps {
  countries: readonly CountryEntry[]
  /** Its code. */
  value: string
  onChange: (code: string) => void
}

export function CountryPicker({ countries, value, onChange }: PickerProps) {
  const [isOpen, setOpen] = useState(false)
  // The sheet has something to choose from even before the countries are loaded.
  const list = countries.length > 0 ? countries : FALLBACK_COUNTRIES
  // A code that isn't in the list is shown as it is, and an empty one leads to the placeholder.
  const name = list.find(({ code }) => code === value)?.name ?? value
  return (
    <>
      <button type="button" className={cls("input", css.picker)} onClick={() => setOpen(true)}>
        <span className={name ? undefined : css.muted}>{name || "Выберите…"}</span>
        <Chevron />
      </button>
      <Sheet open={isOpen} tall title="Страна" onClose={() => setOpen(false)}>
        <CountryList
          countries={list}
          value={value}
          onPick={(code) => {
            setOpen(false)
            onChange(code)
          }}
        />
      </Sheet>
    </>
  )
}

/**
 * Gets the list already filled by the picker, so an empty result here means that the search found
 * nothing.
 */
function CountryList({ countries, value, onPick }: { onPick: (code: string) => void } & Omit<PickerProps, "onChange">) {
  const [typed, setTyped] = useState("")
  const found = findCountries(countries, typed)
  return (
    <>
      <SearchField text={typed} onChange={setTyped} placeholder="Поиск страны…" autoFocus />
      {found.length === 0 ? (
        <Empty icon="search" text="Ничего не найдено — попробуйте другое написание" />
      ) : (
        <div className={cls("list", css.countries)}>
          {found.map(({ code, name }) => (
            <Row
              key={code}
              title={name}
              right={code === value ? <Icon name="check" size={18} /> : undefined}
              aria-current={code === value ? "true" : undefined}
              onClick={() => onPick(code)}
            />
          ))}
        </div>
      )}
    </>
  )
}
