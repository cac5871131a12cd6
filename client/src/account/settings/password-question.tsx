import { useRef, useState } from "react"
import { Confirm } from "@/core/ui/kit.ts"
import { PasswordEntry } from "../approvals/password-entry.tsx"

interface Props {
  title: string
  text: string
  confirmLabel: string
  danger?: boolean
  /** Told when the failure says nothing itself. */
  failure: string
  /** Takes the dialog away when it is done. */
  onConfirm: (password: string) => Promise<unknown>
  onClose: () => void
}

/** A change that needs the account's password. What goes wrong is told in the dialog, which stays. */
export function PasswordQuestion({ confirmLabel, failure, onConfirm, onClose, ...question }: Props) {
  const [password, setPassword] = useState("")
  const [error, setError] = useState("")
  const [busy, setBusy] = useState(false)
  const running = useRef(false)

  async function submit() {
    if (running.current) return
    if (!password) return setError("Введите пароль")
    running.current = true
    setBusy(true)
    setError("")
    try {
      await onConfirm(password)
    } catch (reason) {
      setError((reason as Error).message || failure)
    }
    running.current = false
    setBusy(false)
  }

  return (
    <Confirm
      open
      {...question}
      confirmLabel={busy ? "Проверяем пароль…" : confirmLabel}
      onConfirm={() => void submit()}
      onCancel={() => {
        if (!running.current) onClose()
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
