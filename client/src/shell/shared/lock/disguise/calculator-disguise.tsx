/*
 * Draws a working calculator that is also an unlock screen. On "=" the digits are first tried as a
 * PIN, and a match goes to onUnlock; all other keys go through press to the display.
 */
import { useRef, useState } from "react"
import { verifyPin } from "@/core/vault/lock.ts"
import { CLEARED, KEYS, press, typedPins } from "./calculator.ts"
import css from "./calculator-disguise.module.css"

export interface DisguiseProps {
  onUnlock: (result: "ok" | "duress") => void
}

const LABELS: Record<string, string> = {
  C: "Сброс",
  "±": "Сменить знак",
  "%": "Процент",
  "÷": "Разделить",
  "×": "Умножить",
  "−": "Вычесть",
  "+": "Сложить",
  "=": "Равно",
}

const look = (key: string) => {
  if (key === "=") return css.equals
  return "C±%÷×−+".includes(key) ? css.light : key === "0" ? css.zero : ""
}

export function CalculatorDisguise({ onUnlock }: DisguiseProps) {
  const [state, setState] = useState(CLEARED)
  // Holds the newest state for onKey, so a key pressed before the next render still builds on the
  // one before it.
  const current = useRef(state)

  async function onKey(key: string) {
    // Other keys get an empty list and so reach press without any await.
    const pins = key === "=" ? typedPins(current.current) : []
    for (const pin of pins) {
      // A check that throws counts as a wrong PIN, and the next candidate is tried.
      const result = await verifyPin(pin).catch(() => "bad" as const)
      if (result !== "bad") return onUnlock(result)
    }
    if (pins.length > 0) return
    current.current = press(current.current, key)
    setState(current.current)
  }

  return (
    <div className={css.screen}>
      <div className={css.calculator}>
        <output className={css.display}>{state.display}</output>
        <div className={css.keys}>
          {KEYS.map((key) => (
            <button
              key={key}
              type="button"
              className={look(key)}
              aria-label={LABELS[key]}
              onClick={() => void onKey(key)}
            >
              {key}
            </button>
          ))}
        </div>
      </div>
    </div>
  )
}
