type Operator = "+" | "−" | "×" | "÷"

interface Calculator {
  display: string
  /** The keys of the number that is being typed. The display drops its leading zeros; a PIN may begin with them. */
  typed: string
  /** The left operand. */
  accumulator: number | null
  pending: Operator | null
  /** The next digit starts a new number. */
  fresh: boolean
}

export const CLEARED: Calculator = { display: "0", typed: "", accumulator: null, pending: null, fresh: true }

export const KEYS = ["C", "±", "%", "÷", "7", "8", "9", "×", "4", "5", "6", "−", "1", "2", "3", "+", "0", ".", "="]

const isOperator = (key: string): key is Operator => "+−×÷".includes(key)

const format = (value: number) => (Number.isFinite(value) ? String(Number(value.toPrecision(12))) : "Ошибка")

function compute(left: number, operator: Operator, right: number): number {
  if (operator === "+") return left + right
  if (operator === "−") return left - right
  if (operator === "×") return left * right
  return right === 0 ? Number.NaN : left / right
}

export function press(now: Calculator, key: string): Calculator {
  const value = Number(now.display)
  const waiting = now.accumulator !== null && now.pending !== null
  if (key === "C") return CLEARED
  if (key === "±" || key === "%") {
    const display = format(key === "%" ? value / 100 : -value)
    return { ...now, display, typed: display }
  }
  if (key === "=") {
    if (!waiting) return now
    return { ...CLEARED, display: format(compute(now.accumulator!, now.pending!, value)) }
  }
  if (isOperator(key)) {
    if (!waiting || now.fresh) return { ...now, accumulator: value, pending: key, fresh: true }
    const result = compute(now.accumulator!, now.pending!, value)
    return { ...now, display: format(result), accumulator: result, pending: key, fresh: true }
  }
  if (now.fresh) return { ...now, display: key === "." ? "0." : key, typed: key, fresh: false }
  if (key === "." && now.display.includes(".")) return now
  const display = now.display === "0" && key !== "." ? key : now.display + key
  return { ...now, display, typed: now.typed + key }
}

/** What may be a PIN: nothing but 4 to 8 digits, as typed or as shown, and no calculation waits for them. */
export function typedPins({ pending, typed, display }: Calculator): string[] {
  return pending ? [] : [...new Set([typed, display])].filter((digits) => /^\d{4,8}$/.test(digits))
}
