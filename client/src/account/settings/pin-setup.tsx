import { useEffect, useRef, useState } from "react"
import { DEFAULT_PIN_LENGTH } from "../shared/pin/lock-screen.tsx"
import { PadKey, PinPad } from "../shared/pin/pin-pad.tsx"

interface Props {
  title?: string
  /** Gets the PIN once it was typed twice alike; its failures are its own to report. */
  onDone: (pin: string) => unknown
  onCancel: () => void
  length?: number
}

export function PinSetup({ title = "Придумайте PIN-код", onDone, onCancel, length = DEFAULT_PIN_LENGTH }: Props) {
  const entry = useRef("")
  const first = useRef("")
  const saving = useRef(false)
  const [filled, setFilled] = useState(0)
  const [repeating, setRepeating] = useState(false)
  const [error, setError] = useState("")
  const mounted = useRef(true)

  useEffect(() => {
    mounted.current = true
    return () => {
      mounted.current = false
    }
  }, [])

  function show(digits: string) {
    entry.current = digits
    setFilled(digits.length)
  }

  function begin(pin = "") {
    first.current = pin
    setRepeating(pin !== "")
    show("")
  }

  async function onDigit(digit: string) {
    if (saving.current) return
    show(entry.current + digit)
    const pin = entry.current
    if (pin.length < length) return
    if (!first.current) {
      setError("")
      begin(pin)
    } else if (pin !== first.current) {
      setError("PIN-коды не совпадают, начните заново")
      begin()
    } else {
      saving.current = true
      try {
        await onDone(pin)
      } catch (failure) {
        console.warn("[pin]", failure)
      }
      saving.current = false
      if (mounted.current) begin()
    }
  }

  return (
    <PinPad
      title={repeating ? "Повторите PIN-код" : title}
      error={error}
      length={length}
      filled={filled}
      left={<PadKey label="Отмена" onClick={onCancel} />}
      onDigit={(digit) => void onDigit(digit)}
      onErase={() => {
        if (!saving.current) show(entry.current.slice(0, -1))
      }}
    />
  )
}
