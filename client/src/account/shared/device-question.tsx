import type { ReactNode } from "react"
import { Icon } from "@/core/ui/kit.ts"
import { useSettled } from "@/core/ui/use-settled.ts"
import css from "./device-question.module.css"

interface Props {
  device: string
  details: string
  text: string
  /** The answers. */
  children: ReactNode
}

/**
 * A device that nobody here may know: what it is, what it wants, and the answers. Needs a `key` for each device: the next
 * question comes by itself, and the press meant for something else would let a stranger in.
 */
export function DeviceQuestion({ device, details, text, children }: Props) {
  const settled = useSettled()
  return (
    <>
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
    </>
  )
}
