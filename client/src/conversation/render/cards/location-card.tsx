/*
 * Draws a place with its coordinates and, on a press, a sheet of maps to open it in. The sheet
 * exists only while it is open and closes after a choice. LiveLocationCard builds on the same card
 * through title and children.
 */
import { type ReactNode, useState } from "react"
import { copyToClipboard } from "@/core/base/clipboard.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { Icon, Row, Sheet } from "@/core/ui/kit.ts"
import { hasPosition, mapLinks } from "../../engine/map-links.ts"
import type { LocationPayload } from "../../shared/message.ts"
import css from "./cards.module.css"

interface Props {
  payload: LocationPayload
  /** In place of the place's own name. */
  title?: string
  /**
   * Drawn below the coordinates.
   */
  children?: ReactNode
}

/**
 * An empty name in the payload gives way to the general word. A title passed in is taken as it is,
 * even an empty one, since the default steps in for undefined alone.
 */
export function LocationCard({ payload, title = payload.title || "Геопозиция", children }: Props) {
  const { lat, lon, acc } = payload
  const [open, setOpen] = useState(false)
  // The lat! and lon! below rely on this check. Five decimals are shown, about a metre of
  // latitude: 12.3456789 reads 12.34568.
  const at = hasPosition(payload)
  return (
    <div className={css.card}>
      <button
        type="button"
        className={css.map}
        title="Открыть на карте"
        aria-label="Открыть на карте"
        onClick={() => setOpen(true)}
      >
        <Icon name="mapPin" size={28} />
      </button>
      <div className={css.about}>
        <b>{title}</b>
        {at && (
          <span>
            {lat!.toFixed(5)}, {lon!.toFixed(5)}
            {acc ? ` · ±${Math.round(acc)} м` : ""}
          </span>
        )}
        {children}
      </div>
      {open && <MapsSheet payload={payload} onClose={() => setOpen(false)} />}
    </div>
  )
}

function MapsSheet({ payload, onClose }: { payload: LocationPayload; onClose: () => void }) {
  // Copies the coordinates unrounded. A failure comes back as false and is thrown, so that onClose
  // isn't reached and the sheet stays open for another try.
  const [copy] = useAction(async () => {
    if (!(await copyToClipboard(`${payload.lat}, ${payload.lon}`))) throw new Error("Не удалось скопировать")
    onClose()
  })
  return (
    <Sheet open title="Открыть в картах" onClose={onClose}>
      <div className="list">
        {mapLinks(payload).map(({ id, label, href }) => (
          <Row
            key={id}
            icon="mapPin"
            title={label}
            onClick={() => {
              // With these features the opened page gets no hold on this window and no referrer.
              window.open(href, "_blank", "noopener,noreferrer")
              onClose()
            }}
          />
        ))}
        {hasPosition(payload) && <Row icon="copy" title="Скопировать координаты" onClick={() => void copy()} />}
      </div>
    </Sheet>
  )
}
