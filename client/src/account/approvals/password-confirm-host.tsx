/*
 * Shows the password dialog on behalf of the network layer, which gets a function that returns a
 * promise for the password. Each question carries the `answer` that settles its promise, with the
 * password or with null for a refusal. Only one question is open at a time, and every way out,
 * including a newer question and unmounting, settles the one before.
 */
import { useEffect, useRef, useState } from "react"
import { setPasswordPrompt } from "@/core/net/api.ts"
import { Confirm } from "@/core/ui/kit.ts"
import { PasswordEntry } from "./password-entry.tsx"

interface Question {
  text: string
  money: boolean
  answer: (password: string | null) => void
}

const MONEY_NOTE =
  "Вывод и платежи крупнее 100 USDT VLM выполняются только после пароля — так деньги не уйдут, даже если кто-то получит доступ к открытому приложению."
const OTHER_NOTE = "Так никто не сделает этого с открытого чужими руками приложения."

/** Asks for the password whenever the server wants it confirmed. */
export function PasswordConfirmHost() {
  const [question, setQuestion] = useState<Question | null>(null)
  const [password, setPassword] = useState("")
  // The same question as in the state, for `show`: the effect runs once, so its closure would see
  // only the first state.
  const open = useRef<Question | null>(null)

  useEffect(() => {
    const show = (next: Question | null) => {
      // An earlier question gets its answer, too: whoever asked would wait for ever, and a payment with them.
      open.current?.answer(null)
      open.current = next
      setPassword("")
      setQuestion(next)
    }
    setPasswordPrompt((text, { money }) => new Promise((answer) => show({ text, money, answer })))
    // The prompt is taken away first, so no new question can come in while the open one is
    // refused.
    return () => {
      setPasswordPrompt(null)
      show(null)
    }
  }, [])

  if (!question) return null
  // Cleared before the answer is given, so that a later `show` doesn't answer this question again.
  const close = (answer: string | null) => {
    open.current = null
    setPassword("")
    setQuestion(null)
    question.answer(answer)
  }
  // An empty password is not sent, and the dialog stays open.
  const confirm = () => {
    if (password) close(password)
  }
  // The text below adds its own full stop, so one at the end is cut off. An empty text gets the
  // general wording.
  const reason = question.text.replace(/\.$/, "") || "Подтвердите операцию паролем"
  return (
    <Confirm
      open
      title="Подтвердите паролем"
      text={`${reason}. ${question.money ? MONEY_NOTE : OTHER_NOTE}`}
      confirmLabel="Подтвердить"
      onConfirm={confirm}
      onCancel={() => close(null)}
    >
      <PasswordEntry placeholder="Пароль от аккаунта" value={password} onChange={setPassword} onSubmit={confirm} />
    </Confirm>
  )
}
