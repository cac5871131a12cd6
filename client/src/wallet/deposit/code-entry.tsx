import type { CardLiveState } from "@contract/deposits.ts"
import { useEffect, useRef, useState } from "react"
import { digitsOnly } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { Field, useToast } from "@/core/ui/kit.ts"
import css from "./deposit.module.css"
import { Busy, DepositStep } from "./deposit-card.tsx"
import { sentence } from "./rub-deposit.ts"

interface CodeEntryProps {
  /** Id of the top-up request. */
  id: number
  live: CardLiveState
  onEntered: () => void
}

/** The code that the bank has sent. */
export function CodeEntry({ id, live, onEntered }: CodeEntryProps) {
  const { checking, typing, code_error, codes_entered = 0 } = live
  const toast = useToast()
  const [code, setCode] = useState("")
  const once = useOneEffect()
  // With the number of tries it tells a repeated request from another code: the code itself must not stay in memory.
  const changes = useRef(0)
  const post = (path: string, body: object) =>
    once([path, changes.current, codes_entered], (idemKey) =>
      api(`/api/vlm/deposit/rub/${id}/${path}`, { method: "POST", body, idemKey }),
    )
  const type = (text: string) => {
    changes.current++
    setCode(text)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: with every new complaint
  useEffect(() => {
    if (code_error) type("")
  }, [code_error])
  const field = useRef<HTMLInputElement>(null)
  // While a code was checked the field was disabled, and has lost the focus.
  useEffect(() => {
    if (!checking) field.current?.focus()
  }, [checking])

  const [confirm, busy] = useAction(async () => {
    await post("card-code", { code })
    onEntered()
  })
  const [resend] = useAction(async () => {
    await post("card-resend", {})
    toast("Запросили новый код")
  })
  const attempt = codes_entered > 0 && !checking ? ` (попытка ${codes_entered + 1})` : ""

  return (
    <DepositStep onSubmit={confirm}>
      <p>Банк прислал SMS с кодом на номер, привязанный к карте — введите его здесь{attempt}:</p>
      {code_error && !checking && (
        <p className="notice" role="alert">
          {sentence(code_error)}
        </p>
      )}
      <Field label="Код из SMS">
        <input
          ref={field}
          className={`input ${css.code}`}
          inputMode="numeric"
          autoComplete="one-time-code"
          value={code}
          disabled={checking}
          onChange={(event) => type(digitsOnly(event.target.value).slice(0, 12))}
        />
      </Field>
      <button type="submit" className="btn primary" disabled={busy || checking || !code}>
        {checking ? (typing ? "Вводим…" : "Проверяем…") : "Подтвердить"}
      </button>
      {checking && <Busy>{typing ? "Вводим код в окно банка…" : "Банк проверяет код — обычно до 15 секунд…"}</Busy>}
      <button type="button" className="btn ghost" disabled={checking} onClick={() => void resend()}>
        Запросить код заново
      </button>
    </DepositStep>
  )
}
