import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Field, Row, Sheet, Toggle, useToast } from "@/core/ui/kit.ts"
import { MIN_PASSWORD_LENGTH } from "../entry/register-rules.ts"
import { PasswordStrengthMeter } from "../password-strength-meter.tsx"
import { changePassword } from "./change-password.ts"
import edit from "./edit-sheet.module.css"

interface Passwords {
  current: string
  next: string
  repeat: string
}

function problemOf({ current, next, repeat }: Passwords): string {
  if (!current) return "Введите текущий пароль"
  if (next.length < MIN_PASSWORD_LENGTH) return `Новый пароль — не короче ${MIN_PASSWORD_LENGTH} символов`
  if (next !== repeat) return "Пароли не совпадают"
  return next === current ? "Новый пароль совпадает с текущим" : ""
}

const FIELDS = [
  ["current", "Текущий пароль", "current-password"],
  ["next", "Новый пароль", "new-password"],
  ["repeat", "Новый пароль ещё раз", "new-password"],
] as const

export function PasswordChangeSheet({ onClose }: { onClose: () => void }) {
  const [form, setForm] = useState<Passwords>({ current: "", next: "", repeat: "" })
  const [logoutOthers, setLogoutOthers] = useState(true)
  const [stage, setStage] = useState("")
  const [error, setError] = useState("")
  const toast = useToast()
  const once = useOneEffect()
  const problem = problemOf(form)
  const isEmpty = !form.current && !form.next && !form.repeat

  const [change, busy] = useAction(async () => {
    setError("")
    const { others_signed_out } = await changePassword(form.current, form.next, {
      logoutOthers,
      onStage: setStage,
      once,
    })
    toast(others_signed_out ? "Пароль изменён. На других устройствах нужно войти заново" : "Пароль изменён", "success")
    onClose()
  }, setError)

  return (
    // Closed on the way, it would leave the person without knowing which password holds.
    <Sheet open onClose={busy ? undefined : onClose} title="Смена пароля">
      <form className={edit.form} onSubmit={inPage(() => !problem && void change())}>
        <p className="hint">
          Пароль никуда не отправляется: новым паролем на этом устройстве перешифровывается резервная копия ключа
          шифрования и фраза внешнего кошелька. Переписка остаётся на месте.
        </p>
        {FIELDS.map(([key, label, autoComplete]) => (
          <div key={key}>
            <Field label={label}>
              <input
                className="input"
                type="password"
                value={form[key]}
                disabled={busy}
                autoComplete={autoComplete}
                onChange={({ target }) => setForm((old) => ({ ...old, [key]: target.value }))}
              />
            </Field>
            {key === "next" && <PasswordStrengthMeter value={form.next} />}
          </div>
        ))}
        <div className="list">
          <Row
            title="Выйти на других устройствах"
            sub={
              logoutOthers
                ? "Там понадобится войти с новым паролем"
                : "Они останутся в сети, но фраза внешнего кошелька откроется там только после нового входа"
            }
            right={<Toggle checked={logoutOthers} disabled={busy} onChange={setLogoutOthers} />}
          />
        </div>
        {error && (
          <p className="error" role="alert">
            {error}
          </p>
        )}
        <button type="submit" className="btn primary block" disabled={busy || problem !== ""}>
          {busy ? stage || "…" : !isEmpty && problem ? problem : "Сменить пароль"}
        </button>
        <p className="hint">Забытый пароль восстановить нельзя: ключ шифрования хранится только под ним.</p>
      </form>
    </Sheet>
  )
}
