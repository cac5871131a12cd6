/*
 * Provides the frame of a broadcast screen: a modal on the live level, and a head with the badge,
 * clock, viewer count, title and close button. Both parts hold no state, and the offline bar is in
 * the head whatever the props are.
 */
import type { ReactNode } from "react"
import { Icon, IconBtn, Modal } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { OfflineBar } from "../offline-bar.tsx"
import css from "./live.module.css"

interface RoomProps {
  label: string
  onClose: () => void
  children: ReactNode
}

/** The window of a broadcast, for its host and its viewers. */
export function LiveRoom({ label, onClose, children }: RoomProps) {
  return (
    <Modal className={`live-screen ${css.room}`} label={label} level={LEVELS.live} onClose={onClose}>
      {children}
    </Modal>
  )
}

interface TopProps {
  isLive: boolean
  clock?: string
  /**
   * Compared with undefined, so a count of 0 is still shown, whereas an empty clock or title
   * leaves its pill out.
   */
  viewers?: number
  title?: string
  onClose: () => void
}

export function LiveTop({ isLive, clock, viewers, title, onClose }: TopProps) {
  return (
    <div className={css.head}>
      <header className={css.top}>
        {isLive && <b className={css.live}>LIVE</b>}
        {clock && <span className={css.pill}>{clock}</span>}
        {viewers !== undefined && (
          <span className={css.pill}>
            <Icon name="eye" size={15} /> {viewers}
          </span>
        )}
        {title && (
          <span className={css.pill}>
            <span>{title}</span>
          </span>
        )}
        <IconBtn name="close" title="Закрыть" wayBack className={css.close} onClick={onClose} />
      </header>
      <OfflineBar />
    </div>
  )
}
