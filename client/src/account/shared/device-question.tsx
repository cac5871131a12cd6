import type { ReactNode } from "react"
import { Icon, Sheet } from "@/core/ui/kit.ts"
import { useSettled } from "@/core/ui/use-settled.ts"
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
 * A device that nobody here may know: what it is, what it wants, and the answers. It comes by itself: the press that was
 * meant for something else must neither let a stranger in nor take the warning away. Needs a `key` for each device.
 */
export function DeviceQuestion({ title, onClose, device, details, text, children }: Props) {
  const settled = useSettled()
  return (
    <Sheet open onClose={() => settled && onClose()} title={title}>
      <div className={`card ${css.device}`}>
        <Icon name="warn" size={26} />
        <div>
          <b>{device || "Неизвестное устройство"}</b>
          <span>{details}</span>
        </div>
      </div>
      <p className={css.text}>{text}</p>
      <fieldset className={css.buttons} disabled={!settled}>
        {children}
      </fieldset>
    </Sheet>
  )
}
