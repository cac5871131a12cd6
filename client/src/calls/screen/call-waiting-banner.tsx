/*
 * Shows who is calling while another call goes on, with buttons to decline or to end the current
 * call and answer. It keeps no state: `waiting` decides whether anything is drawn, and the choice
 * goes back through the callbacks.
 */
import type { CallInvite } from "@contract/calls.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Icon, Layer } from "@/core/ui/kit.ts"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import { unasked } from "@/core/ui/too-soon.ts"
import css from "./call.module.css"

interface Props {
  waiting: CallInvite | null
  onDecline: () => void
  onAnswer: () => void
  /** While the call is a small picture. */
  compact?: boolean
}

/** Somebody else calls during a call. */
export function CallWaitingBanner({ waiting, onDecline, onAnswer, compact }: Props) {
  if (!waiting) return null
  const { from_user: caller, call_type } = waiting
  // `||` also replaces an empty name, not just a missing one.
  const name = caller.display_name || "Собеседник"
  const isVideo = call_type === "video"
  // Worked out on each render with somebody waiting, so the banner is placed by the overlays open
  // at that time and not by those at mount.
  const zIndex = levelAbove(LEVELS.overCall)
  // The compact form is a line of text without buttons, since a small picture has no room for
  // them; answering has to wait for the larger view. Both forms have the alert role, so screen
  // readers announce the caller.
  return (
    <Layer overLock>
      {compact ? (
        <div className={cls("call-banner floating", css.banner, css.compact)} style={{ zIndex }} role="alert">
          {name} звонит
        </div>
      ) : (
        <div ref={unasked} className={cls("call-banner floating", css.banner)} style={{ zIndex }} role="alert">
          <Avatar user={caller} size={38} />
          <span className={css.lines}>
            <b>{name}</b>
            <span>{isVideo ? "Видеозвонок" : "Звонит"} · вы сейчас разговариваете</span>
          </span>
          <span className={css.choices}>
            <button type="button" className="btn ghost sm" onClick={onDecline}>
              Отклонить
            </button>
            <button type="button" className="btn primary sm" onClick={onAnswer}>
              <Icon name={isVideo ? "video" : "phone"} size={16} /> Завершить и ответить
            </button>
          </span>
        </div>
      )}
    </Layer>
  )
}
