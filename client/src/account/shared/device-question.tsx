import { type ReactNode, useEffect } from "react"
import { Icon, Sheet } from "@/core/ui/kit.ts"
import { awaitPause } from "@/core/ui/too-soon.ts"
import css from "./device-question.module.css"

interface Props {
  title: string
  onClose: () => void
  device: string
  details: string
  text: string
  /** The answers. */
  children: ReactNode
}

/**
 * A device that nobody here may know: what it is, what it wants, and the answers. Needs a `key` for each device.
 */
export function DeviceQuestion({ title, onClose, device, details, text, children }: Props) {
  useEffect(awaitPause, [])
  return (
    <Sheet open onClose={onClose} title={title}>
      <div className={`card ${css.device}`}>
        <Icon name="warn" size={26} />
        <div>
          <b>{device || "Неизвестное устройство"}</b>
          <span>{details}</span>
        </div>
      </div>
      <p className={css.text}>{text}</p>
      <div className={css.buttons}>{children}</div>
    </Sheet>
  )
}
