/*
 * Shows a location that goes on being updated, by filling in LocationCard. The latest encrypted
 * position is opened with the chat key and laid over the payload's own; where there is none, the
 * payload's position stands. Whether the sharing still runs is worked out at each render from the
 * stop mark and the end time.
 */
import { useSyncExternalStore } from "react"
import { formatTime, parseServerTime } from "@/core/base/dates.ts"
import { isSharingLiveHere, stopLiveLocation, subscribeLiveSharing } from "@/core/chats/live-location.ts"
import { useTick } from "@/core/hooks/use-tick.ts"
import { type ChatKey, decryptPayload } from "@/core/vault/chat-keys.ts"
import { hasPosition } from "../../engine/map-links.ts"
import { type ChatMessage, hasServerId, type LocationPayload } from "../../shared/message.ts"
import css from "./cards.module.css"
import { LocationCard } from "./location-card.tsx"

const REDRAW_MS = 15_000

interface LivePosition extends Pick<LocationPayload, "lat" | "lon" | "acc"> {
  /** Milliseconds. */
  at?: number
}

/**
 * Null means there is no newer position to show: none has come, the key is absent, decrypting
 * failed or the coordinates don't hold up.
 */
function latestOf({ live_last }: ChatMessage, key: ChatKey | null): LivePosition | null {
  if (!live_last || !key) return null
  try {
    const position = decryptPayload(key, live_last.data) as LivePosition
    if (!hasPosition(position)) return null
    // A time of the sender's own making may be none at all.
    const isTime = position.at && position.at > 0 && position.at <= Date.now()
    // A bad time costs only the time: the position is kept, and the card falls back on the time of
    // live_last.
    return isTime ? position : { ...position, at: undefined }
  } catch {
    return null
  }
}

interface Props {
  msg: ChatMessage
  payload: LocationPayload
  chatKey: ChatKey | null
  mine: boolean
}

/** Where somebody is, for as long as they let it be seen. */
export function LiveLocationCard({ msg, payload, chatKey, mine }: Props) {
  // Minutes pass without any change of props, so without this the age and the end of the sharing
  // would wait for some other render.
  useTick(true, REDRAW_MS)
  const id = hasServerId(msg) ? msg.id : 0
  const sendsHere = useSyncExternalStore(subscribeLiveSharing, () => isSharingLiveHere(id))

  const { until, stopped } = msg.meta.live ?? {}
  const end = parseServerTime(until)
  // An end that is missing or can't be read counts as ended.
  const active = !stopped && end !== null && end.getTime() > Date.now()
  const latest = latestOf(msg, chatKey)
  // Takes the first time that is known, from the position's own down to the message's. The last
  // resort is now, so the sum below has a number to work with.
  const updated = latest?.at ?? msg.live_last?.at ?? parseServerTime(msg.created_at)?.getTime() ?? Date.now()
  // 29 seconds round to 0 and read "только что", 90 seconds round to 2. A time slightly ahead of
  // this clock is held at 0.
  const minutes = Math.max(0, Math.round((Date.now() - updated) / 60_000))
  return (
    <LocationCard
      payload={{ ...payload, ...latest }}
      title={active ? "Геопозиция в реальном времени" : "Трансляция геопозиции закончилась"}
    >
      {active ? (
        <span>
          <i className={css.dot} />
          до {formatTime(until)} · обновлено {minutes ? `${minutes} мин назад` : "только что"}
        </span>
      ) : (
        <span>последнее место в {formatTime(new Date(updated).toISOString())}</span>
      )}
      {active && mine && (
        <>
          <button type="button" className="btn danger sm" onClick={() => stopLiveLocation(id)}>
            Остановить трансляцию
          </button>
          {!sendsHere && <span>С этого устройства геопозиция не отправляется</span>}
        </>
      )}
    </LocationCard>
  )
}
