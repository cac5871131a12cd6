/*
 * Draws the sheet that sends a place: the measured position, a typed address, or both. The
 * position is asked for once when the sheet appears, and its phase decides the title, the hints
 * and which buttons can be used. One-time and live sharing go through the same run, so they share
 * the busy state and the refusal text.
 */
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Field, Icon, Row, Sheet, Spinner } from "@/core/ui/kit.ts"
import type { LocationPayload } from "../shared/message.ts"
import css from "./location-sheet.module.css"

const LIVE_LOCATION_DURATIONS = [
  [15, "15 минут"],
  [60, "1 час"],
  [480, "8 часов"],
] as const

const LABEL_MAX = 120

export type Position = Required<Pick<LocationPayload, "lat" | "lon" | "acc">>

type Place = { phase: "locating" } | { phase: "ready"; position: Position } | { phase: "error"; text: string }

/** Measured once, when it is first drawn. */
function useHere(): Place {
  const [place, setPlace] = useState<Place>({ phase: "locating" })
  useEffect(() => {
    // A running measurement can't be called off, so an answer that comes after the cleanup is
    // dropped here.
    let wanted = true
    const tell = (next: Place) => wanted && setPlace(next)
    const fail = (text: string) => tell({ phase: "error", text })
    if (!navigator.geolocation) fail("Геолокация недоступна на этом устройстве")
    else {
      // Waits at most 15 seconds, and accepts a position that the device measured up to 30 seconds
      // ago.
      navigator.geolocation.getCurrentPosition(
        ({ coords }) =>
          tell({ phase: "ready", position: { lat: coords.latitude, lon: coords.longitude, acc: coords.accuracy } }),
        ({ code, PERMISSION_DENIED }) =>
          fail(
            code === PERMISSION_DENIED
              ? "Нет доступа к геолокации — разрешите его в настройках"
              : "Не удалось определить местоположение",
          ),
        { enableHighAccuracy: true, timeout: 15_000, maximumAge: 30_000 },
      )
    }
    return () => {
      wanted = false
    }
  }, [])
  return place
}

const TITLES = {
  locating: "Определяем местоположение…",
  ready: "Моё местоположение",
  error: "Местоположение не определено",
}

interface Props {
  onSend: (place: LocationPayload) => Promise<void>
  /** Missing: the place can't be shared live here. */
  onSendLive?: (position: Position, minutes: number) => Promise<void>
  onClose: () => void
}

export function LocationSheet({ onSend, onSendLive, onClose }: Props) {
  const place = useHere()
  const [label, setLabel] = useState("")
  const [refused, setRefused] = useState("")
  // Null both while locating and after a failure, so the live section stays hidden and the main
  // button then depends on the typed text alone.
  const position = place.phase === "ready" ? place.position : null
  const title = label.trim()
  // The sheet closes only after the send has resolved. A rejected send skips onClose, so the typed
  // label is still there for another try.
  const [run, busy] = useAction(async (send: () => Promise<void>) => {
    setRefused("")
    await send()
    onClose()
  }, setRefused)

  // Five decimals and whole metres: 55.751244 is shown as 55.75124, and an accuracy of 12.6 as
  // ±13. While locating this is false, and the row has no second line.
  const where = position
    ? `${position.lat.toFixed(5)}, ${position.lon.toFixed(5)} · точность ±${Math.round(position.acc)} м`
    : place.phase === "error" && place.text
  // Spreading a null position or an empty title adds no keys, so an address alone goes out as t
  // and title, and an unlabelled position as t, lat, lon and acc. Live sharing passes on the
  // position and the minutes, not the label.
  return (
    <Sheet open title="Геопозиция" onClose={onClose}>
      <div className={css.body}>
        <div className="list">
          <Row
            left={
              <span className="sign">
                {place.phase === "locating" ? <Spinner size={20} /> : <Icon name="mapPin" size={22} />}
              </span>
            }
            title={TITLES[place.phase]}
            sub={where}
          />
        </div>
        {/* Too long for a line within the field. */}
        <Field label={position ? "Подпись, например «Вход со двора» (необязательно)" : "Или введите адрес / место"}>
          <input
            className="input"
            maxLength={LABEL_MAX}
            value={label}
            onChange={(event) => setLabel(event.target.value)}
          />
        </Field>
        {refused && (
          <p className="error" role="alert">
            {refused}
          </p>
        )}
        <button
          type="button"
          className="btn primary block"
          disabled={busy || !(position || title)}
          onClick={() => void run(() => onSend({ t: "location", ...position, ...(title && { title }) }))}
        >
          {busy ? <Spinner size={18} /> : position ? "Отправить геопозицию" : "Отправить адрес"}
        </button>
        {onSendLive && position && (
          <section className="card">
            <b>Транслировать геопозицию</b>
            <p>Собеседники видят, где вы, пока открыто приложение. Остановить можно в любой момент.</p>
            <div className={css.times}>
              {LIVE_LOCATION_DURATIONS.map(([minutes, name]) => (
                <button
                  key={minutes}
                  type="button"
                  className="btn ghost sm"
                  disabled={busy}
                  onClick={() => void run(() => onSendLive(position, minutes))}
                >
                  {name}
                </button>
              ))}
            </div>
          </section>
        )}
        <p className="hint">Координаты шифруются вместе с сообщением — сервер их не видит.</p>
      </div>
    </Sheet>
  )
}
