/*
 * Shows a giveaway of coins and lets the reader claim a share. The message's payload gives the
 * total and the count until the record is loaded; from then on the record decides them, along with
 * the outcome and the names. A claim's answer is handed to the loader through take, so the card is
 * drawn from one record throughout.
 */
import type { GiveawayRecord, GiveawayReply } from "@contract/giveaway.ts"
import { useState } from "react"
import { parseServerTime } from "@/core/base/dates.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { shownName } from "@/core/ui/person.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { lookAgain } from "@/wallet/shared/pay.ts"
import type { GiveawayPayload } from "../../shared/message.ts"
import css from "./cards.module.css"

const SHOWN_NAMES = 6

/**
 * What the reader already got goes before the status and the time: with a my_amount of 5 the
 * result is "claimed" even when the giveaway is done or past its end.
 */
function outcomeOf({ status, expires_at, my_amount }: GiveawayRecord): "open" | "claimed" | "done" | "over" {
  // Tested against null and undefined, not for truth, so an amount of 0 is a claim as well.
  if (my_amount !== undefined && my_amount !== null) return "claimed"
  const end = parseServerTime(expires_at)
  // Both the status and an end still ahead are needed. A giveaway whose status is "open" but whose
  // time is past or unreadable ends up as "over".
  if (status === "open" && end && end.getTime() > Date.now()) return "open"
  return status === "done" ? "done" : "over"
}

interface Props {
  payload: GiveawayPayload
  mine: boolean
  myId: number
}

export function GiveawayCard({ payload, mine, myId }: Props) {
  const path = `/api/vlm/giveaways/${payload.id}`
  // A payload without an id asks the server nothing, and the card stays with what the payload
  // says.
  const { data, error, reload, take } = useLoad(
    async (signal) => (payload.id ? (await api<GiveawayReply>(path, { signal })).giveaway : undefined),
    [path, payload.id],
  )
  // Holds why the last claim failed, apart from errors of loading. It is emptied when a new claim
  // starts.
  const [refused, setRefused] = useState("")
  const once = useOneEffect()
  const [claim, busy] = useAction(async () => {
    setRefused("")
    const claiming = once(path, (idemKey) => api<GiveawayReply>(`${path}/claim`, { method: "POST", idemKey }))
    const answer = await claiming.catch(lookAgain(reload))
    await take(answer, answer.giveaway)
  }, setRefused)

  const { total, count } = data ?? payload
  // Undefined until the record is there, which keeps the button hidden. Any outcome therefore
  // means that data is set, as the data! below relies on.
  const outcome = data && outcomeOf(data)
  const claims = data?.claims ?? []
  // With 9 claims, six names are shown and the rest reads "и ещё 3".
  const names = claims.slice(0, SHOWN_NAMES).map(shownName)
  // Once it is over, the card says so itself.
  const failure = (outcome === "open" && refused) || error?.message
  return (
    <div className={css.card}>
      <span className={css.coin}>🎁</span>
      <div className={css.about}>
        <b>
          {fmtVlm(total)} {COIN} на {count} чел.
        </b>
        <span>
          {payload.note || (payload.mode === "random" ? "Кому сколько повезёт" : "Поровну каждому")}
          {data && ` · разобрано ${data.claimed}/${data.count}`}
        </span>
        {outcome === "claimed" && (
          <span className={css.won}>
            Вы получили +{fmtVlm(data!.my_amount!, 4)} {COIN}
          </span>
        )}
        {outcome === "done" && <span>Всё разобрали</span>}
        {outcome === "over" && <span>Раздача завершена</span>}
        {outcome === "open" && !mine && data!.creator_id !== myId && (
          <button type="button" className="btn primary sm" disabled={busy} onClick={() => void claim()}>
            {busy ? "…" : "Забрать"}
          </button>
        )}
        {failure && <span className={css.failure}>{failure}</span>}
        {names.length > 0 && (
          <span>
            {names.join(", ")}
            {claims.length > SHOWN_NAMES && ` и ещё ${claims.length - SHOWN_NAMES}`}
          </span>
        )}
      </div>
    </div>
  )
}
