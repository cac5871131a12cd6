/*
 * Shows the state of a private talk as a bar, for the host or the viewer. The status picks between
 * a request with a countdown and a running talk with its clock and sum, and the host prop picks
 * the wording. One callback serves declining, cancelling and ending, so the caller decides what it
 * does.
 */
import type { LivePrivate } from "@contract/broadcasts.ts"
import type { ReactNode } from "react"
import { useElapsedSec } from "@/core/hooks/use-elapsed-sec.ts"
import { cls } from "@/core/ui/cls.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./live.module.css"
import { fmtLiveClock, privateStart } from "./live-protocol.ts"

interface Props {
  p: LivePrivate
  /** On the host's screen. */
  host?: boolean
  onEnd: () => void
  /** More buttons, before the one that ends it. */
  children?: ReactNode
}

export function LivePrivateBar({ p, host, onEnd, children }: Props) {
  const elapsed = useElapsedSec(privateStart(p))
  // The deadline must already be in this device's time. With 12,300 ms to go it shows 13, and a
  // deadline that is past or absent gives 0, never a negative number.
  const left = Math.max(0, Math.ceil(((p.answer_until ?? 0) - Date.now()) / 1000))
  const isPending = p.status === "pending"
  const viewer = `@${p.viewer.username}`
  const title = isPending
    ? host
      ? `${viewer} зовёт в приват`
      : "Ждём ответа ведущего…"
    : host
      ? `Приват с ${viewer}`
      : "Приват"
  // The host reads what was earned and the viewer what was paid; a pending request shows neither.
  const sum = host ? `вам ${fmtCoin(p.earned)}` : `оплачено ${fmtCoin(p.paid)}`
  return (
    <div ref={unasked} className={cls(css.private, isPending && host && css.asked)} role="status">
      <span>🔒</span>
      <div className={css.talk}>
        <b>{title}</b>
        {/* Seconds that are counted aren't read out. */}
        <span aria-live="off">
          {isPending
            ? `${fmtCoin(p.price)} за минуту · ${left} с`
            : `${fmtLiveClock(elapsed)} · ${fmtCoin(p.price)}/мин · ${sum}`}
        </span>
      </div>
      <div className={css.buttons}>
        {children}
        <button type="button" className="btn danger sm" onClick={onEnd}>
          {isPending ? (host ? "Отклонить" : "Отменить") : "Завершить"}
        </button>
      </div>
    </div>
  )
}
