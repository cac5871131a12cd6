/*
 * Draws the fields of the login tab: login and password, and on request a recovery code. The
 * parent owns all values; each input sends back a patch with its own field alone. The trust tick
 * stands here only beside the code, since a sign-in without one can be offered it later in
 * ApprovalBox.
 */
import { Field } from "@/core/ui/kit.ts"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import { TrustDeviceBox } from "../trust-device-box.tsx"
import css from "./auth.module.css"
import { LoginInput } from "./login-input.tsx"
import { PasswordInput } from "./password-input.tsx"
import type { EntryForm } from "./register-fields.tsx"

interface Props {
  form: EntryForm
  shown: boolean
  onShow: (shown: boolean) => void
  onChange: (patch: Partial<EntryForm>) => void
  /**
   * Decides whether the code is sent at all: submitAuth reads recoveryCode only while this is on.
   */
  withCode: boolean
  onWithCode: (on: boolean) => void
  trust: boolean
  onTrust: (on: boolean) => void
}

/**
 * The code input spreads VERBATIM before its own autoCapitalize and autoComplete, so these two
 * win. Its limit of 40 leaves room for the 23 characters of a code with dashes and for stray
 * spaces from pasting.
 */
export function LoginFields({ form, shown, onShow, onChange, withCode, onWithCode, trust, onTrust }: Props) {
  return (
    <>
      <Field label="Логин">
        <LoginInput value={form.login} onChange={(login) => onChange({ login })} />
      </Field>
      <Field label="Пароль">
        <PasswordInput
          value={form.password}
          shown={shown}
          onShow={onShow}
          autoComplete="current-password"
          onChange={(password) => onChange({ password })}
        />
      </Field>
      {withCode ? (
        <>
          <Field
            label="Код восстановления"
            hint="20 символов, которые вы сохранили при регистрации или в настройках. Вместе с паролем он впускает без подтверждения на другом устройстве."
          >
            <input
              className="input"
              value={form.recoveryCode}
              maxLength={40}
              {...VERBATIM}
              autoCapitalize="characters"
              autoComplete="one-time-code"
              placeholder="XXXXX-XXXXX-XXXXX-XXXXX"
              // biome-ignore lint/a11y/noAutofocus: whoever opens this field is about to type the code
              autoFocus
              onChange={(event) => onChange({ recoveryCode: event.target.value })}
            />
          </Field>
          <TrustDeviceBox checked={trust} onChange={onTrust} />
          <button
            type="button"
            className={css.link}
            onClick={() => {
              // Hiding the field does not empty it, so the text is cleared too and does not come
              // back when the field is opened again.
              onWithCode(false)
              onChange({ recoveryCode: "" })
            }}
          >
            Войти без кода
          </button>
        </>
      ) : (
        <button type="button" className={css.link} onClick={() => onWithCode(true)}>
          Войти по коду восстановления
        </button>
      )}
    </>
  )
}
