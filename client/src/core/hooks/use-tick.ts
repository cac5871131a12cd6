import { useEffect, useReducer } from "react"

/** Draws the component anew with every period, as long as `isOn`: for what the clock changes. */
export function useTick(isOn = true, periodMs = 1000): void {
  const [, tick] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!isOn) return
    const timer = setInterval(tick, periodMs)
    return () => clearInterval(timer)
  }, [isOn, periodMs])
}
