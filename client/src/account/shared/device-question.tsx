import type { ReactNode } from "react"
import { Icon } from "@/core/ui/kit.ts"
import css from "./device-question.module.css"

interface Props {
  device: string
  details: string
  text: string
  /** The answers. */
  children: ReactNode
}

/** A device that nobody here may know: what it is, what it wants, and the answers. */
export function DeviceQuestion({ device, details, text, children }: Props) {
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
      <div className={css.buttons}>{children}</div>
    </>
  )
}
