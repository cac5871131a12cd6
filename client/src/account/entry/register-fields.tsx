/*
 * Draws the inputs of the registration form and keeps no state of its own. The values come in
 * through `form`, and an edit goes back up through `onChange` as a patch with the changed key, so
 * the input shows it only once the owner has merged it and passed the new `form` down. `web` makes
 * the e-mail required and adds the terms checkbox. Apart from the browser's `required` and length
 * limits nothing is checked here: rules such as equal passwords live in `registerError`, which
 * this code doesn't call.
 */
import { plainName } from "@/core/base/format.ts"
import { Field, IconBtn } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { Unasked } from "@/core/ui/unasked.tsx"
import { VERBATIM } from "@/core/ui/verbatim.ts"
import css from "./auth.module.css"
import { LoginInput } from "./login-input.tsx"
import { PasswordInput } from "./password-input.tsx"
import { MIN_PASSWORD_LENGTH, randomUsername } from "./register-rules.ts"

/**
 * The import stands inside a callback, so the meter isn't a static dependency of the form. It is
 * rendered only while the password is non-empty, and `then` picks the named export out of the
 * module.
 */
const PasswordStrengthMeter = lazyScreen(() =>
  import("../password-strength-meter.tsx").then((m) => m.PasswordStrengthMeter),
)

/**
 * Holds every field that `registerError` reads, so a whole form can be handed to it.
 * `recoveryCode` has no input among the fields drawn here.
 */
export interface EntryForm {
  login: string
  password: string
  recoveryCode: string
  displayName: string
  email: string
  username: string
  repeat: string
  /**
   * Loses its whitespace on each edit: "my code" becomes "mycode". An @ stays in the input;
   * `register` puts the value through `plainName` before sending it.
   */
  invitedBy: string
  /**
   * Has a checkbox only when `web` is true; without it `registerError` ignores this value.
   */
  terms: boolean
}

interface Props {
  form: EntryForm
  /** In a browser: an e-mail and the terms are asked for. */
  web: boolean
  /**
   * One flag for both password inputs, so that they are revealed together. Only the first of them
   * is given `onShow`.
   */
  shown: boolean
  onShow: (shown: boolean) => void
  /**
   * Gets a patch such as { email: "a" }. An owner that replaced the form with it, rather than
   * merging, would lose the other fields.
   */
  onChange: (patch: Partial<EntryForm>) => void
}

/**
 * Both password inputs carry `new-password`, which tells the browser not to fill in a stored
 * password for an account that is only being made.
 */
export function RegisterFields({ form, web, shown, onShow, onChange }: Props) {
  // Serves the hint alone: the input shows `form.invitedBy` itself. When nothing is left of the
  // name, the hint about promo codes is shown.
  const inviter = plainName(form.invitedBy)
  return (
    <>
      <div className={css.pair}>
        <Field label="Имя (как вас видят другие)">
          <input
            className="input"
            value={form.displayName}
            maxLength={64}
            autoComplete="name"
            placeholder="Любое имя или псевдоним"
            onChange={(event) => onChange({ displayName: event.target.value })}
          />
        </Field>
        <Field
          label={web ? "Почта" : "Почта (необязательно)"}
          hint="На неё придёт ссылка для подтверждения. Аккаунт работает и до подтверждения."
        >
          <input
            className="input"
            type="email"
            value={form.email}
            maxLength={120}
            required={web}
            autoComplete="email"
            onChange={(event) => onChange({ email: event.target.value })}
          />
        </Field>
      </div>
      <div className={css.pair}>
        <Field
          label="Логин для входа (секретный)"
          hint="Нужен только чтобы войти. Никому его не показывайте — в чатах вас видят по @имени."
        >
          <LoginInput value={form.login} onChange={(login) => onChange({ login })} />
        </Field>
        <Field label="@имя (публичное, для поиска)" hint="По нему вас находят друзья. Можно оставить случайное.">
          <span className={css.withButton}>
            <input
              className="input"
              value={form.username}
              maxLength={32}
              required
              {...VERBATIM}
              onChange={(event) => onChange({ username: event.target.value.replace(/^@/, "") })}
            />
            <IconBtn
              name="refresh"
              size={18}
              title="Другое имя"
              onClick={() => onChange({ username: randomUsername() })}
            />
          </span>
        </Field>
      </div>
      <div className={css.pair}>
        <div>
          <Field
            label="Пароль"
            hint={`Не короче ${MIN_PASSWORD_LENGTH} символов. Запомните его: восстановить пароль нельзя.`}
          >
            <PasswordInput
              value={form.password}
              shown={shown}
              onShow={onShow}
              autoComplete="new-password"
              onChange={(password) => onChange({ password })}
            />
          </Field>
          {form.password && (
            <Unasked>
              <PasswordStrengthMeter value={form.password} />
            </Unasked>
          )}
        </div>
        <Field label="Повторите пароль">
          <PasswordInput
            value={form.repeat}
            shown={shown}
            autoComplete="new-password"
            onChange={(repeat) => onChange({ repeat })}
          />
        </Field>
      </div>
      <div className={css.pair}>
        <Field
          label="Промокод или кто пригласил (необязательно)"
          hint={
            inviter
              ? `«${inviter}» — подставилось по ссылке, можно изменить`
              : "Промокод из канала (даёт приветственное колесо в казино) или @имя друга"
          }
        >
          <input
            className="input"
            value={form.invitedBy}
            maxLength={33}
            {...VERBATIM}
            placeholder="Промокод или @имя"
            onChange={(event) => onChange({ invitedBy: event.target.value.replace(/\s/g, "") })}
          />
        </Field>
        {web && (
          <label className={css.check}>
            <input
              type="checkbox"
              checked={form.terms}
              required
              onChange={(event) => onChange({ terms: event.target.checked })}
            />
            <span>
              Я принимаю{" "}
              <a href="/terms.html" target="_blank" rel="noopener noreferrer">
                пользовательское соглашение
              </a>{" "}
              и{" "}
              <a href="/privacy.html" target="_blank" rel="noopener noreferrer">
                политику конфиденциальности
              </a>
            </span>
          </label>
        )}
      </div>
    </>
  )
}
