import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { Confirm } from "@/core/ui/kit.ts"
import { PasswordEntry } from "../approvals/password-entry.tsx"

interface Props {
  title: string
  text: string
  confirmLabel: string
  danger?: boolean
  /** Shown when an error has no words of its own. */
  failure: string
  /** Takes the dialog away when it is done. */
  onConfirm: (password: string) => Promise<unknown>
  onClose: () => void
}

/** A change that needs the account's password. What goes wrong is told in the dialog, which stays. */
export function PasswordQuestion({ confirmLabel, failure, onConfirm, onClose, ...question }: Props) {
  const [password, setPassword] = useState("")
  const [error, setError] = useState("")
  const [submit, busy] = useAction(async () => {
    setError("")
    if (!password) throw new Error("Введите пароль")
    await onConfirm(password).catch(({ message }: Error) => {
      throw new Error(message || failure)
    })
  }, setError)

  return (
    <Confirm
      open
      {...question}
      confirmLabel={busy ? "Проверяем пароль…" : confirmLabel}
      onConfirm={() => void submit()}
      onCancel={() => {
        if (!busy) onClose()
      }}
    >
      <PasswordEntry
        placeholder="Ваш пароль"
        value={password}
        error={error}
        onChange={(text) => {
          setPassword(text)
          setError("")
        }}
        onSubmit={() => void submit()}
      />
    </Confirm>
  )
}
