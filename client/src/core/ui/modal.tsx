import { type ComponentProps, type RefObject, useRef } from "react"
import { useModalFocus } from "./modal-focus.ts"
import { useDismiss } from "./use-dismiss.ts"

interface ModalProps extends ComponentProps<"div"> {
  label: string
  level: number
  /** Escape or "back" was pressed. */
  onClose: () => void
  ref?: RefObject<HTMLDivElement | null>
}

/** A window of its own over the app, which keeps the keyboard's focus. Each draws itself as it likes. */
export function Modal({ label, level, onClose, ref, ...rest }: ModalProps) {
  const own = useRef<HTMLDivElement>(null)
  const box = ref ?? own
  useDismiss(level, onClose)
  useModalFocus(box)
  return <div {...rest} ref={box} role="dialog" aria-modal="true" aria-label={label} tabIndex={-1} />
}
