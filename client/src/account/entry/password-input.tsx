/*
 * Wraps a required password input with an optional eye button; whether the text is visible is the
 * parent's state, so two fields can share it.
 */
import type { ComponentProps } from "react"
import { IconBtn } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./auth.module.css"

interface Props extends Omit<ComponentProps<"input">, "onChange"> {
  value: string
  onChange: (value: string) => void
  shown: boolean
  /** Draws the eye that shows the password. A second field has none, and follows the first one's. */
  onShow?: (shown: boolean) => void
}

/**
 * The caller's props are spread before className, type and required, so they can't override these.
 * autoComplete and the like pass through.
 */
export function PasswordInput({ shown, onShow, onChange, ...input }: Props) {
  return (
    <span className={css.withButton}>
      <input
        {...VERBATIM}
        {...input}
        className="input"
        type={shown ? "text" : "password"}
        required
        onChange={(event) => onChange(event.target.value)}
      />
      {onShow && (
        <IconBtn name={shown ? "eyeOff" : "eye"} size={18} title="Показать пароль" onClick={() => onShow(!shown)} />
      )}
    </span>
  )
}
