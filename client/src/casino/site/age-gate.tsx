import { type ReactNode, useState } from "react"
import { readKey, writeKey } from "@/core/base/storage.ts"
import { Logo } from "@/core/ui/logo.tsx"
import css from "./age-gate.module.css"

const CONFIRMED = "vm_casino_age"

/** Nothing of the casino is there before the visitor has said that they are of age. */
export function AgeGate({ children }: { children: ReactNode }) {
  const [isOfAge, setOfAge] = useState(() => readKey(CONFIRMED) === "1")
  if (isOfAge) return children
  const confirm = () => {
    writeKey(CONFIRMED, "1")
    setOfAge(true)
  }
  return (
    <main className={css.gate}>
      <div>
        <Logo size={72} />
        <h1>18+</h1>
        <p>Казино только для тех, кому уже есть 18 лет.</p>
        <button type="button" className="btn amber block" onClick={confirm}>
          Мне есть 18
        </button>
        <a href="/">Мне нет 18 — на главную</a>
      </div>
    </main>
  )
}
