import type { ComponentProps, KeyboardEvent } from "react"
import { inPage } from "@/core/ui/in-page.ts"

interface Props extends Omit<ComponentProps<"form">, "onSubmit" | "onKeyDown"> {
  onSubmit: () => unknown
}

/** People press Enter on their phone to put the keyboard away. */
function leaveField(event: KeyboardEvent) {
  if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return
  event.preventDefault()
  event.target.blur()
}

/** A form whose button takes money without a further question: Enter in a field pays nothing. */
export const PayForm = ({ onSubmit, ...rest }: Props) => (
  <form {...rest} onSubmit={inPage(onSubmit)} onKeyDown={leaveField} />
)
