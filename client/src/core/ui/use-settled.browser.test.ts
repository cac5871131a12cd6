/*
 * Fake timers and a mocked `document.hasFocus` stand in for the window, so the one-second wait is
 * checked to the millisecond. `told` records each value the watcher reports, in order.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { watchSettled } from "./use-settled.ts"

let focused: boolean
let told: boolean[]
let stop: () => void
const at = (name: string) => window.dispatchEvent(new Event(name))

beforeEach(() => {
  vi.useFakeTimers()
  focused = true
  told = []
  vi.spyOn(document, "hasFocus").mockImplementation(() => focused)
  stop = watchSettled((settled) => told.push(settled))
})
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test("a press counts a second after the window over this one has gone", () => {
  vi.advanceTimersByTime(1000)
  focused = false
  at("blur")
  vi.advanceTimersByTime(5000)
  focused = true
  at("focus")
  vi.advanceTimersByTime(999)
  expect(told).toEqual([true, false])
  vi.advanceTimersByTime(1)
  expect(told).toEqual([true, false, true])
})

// Ten presses 300 ms apart take three seconds, yet each restarts the wait, so nothing is told. The
// press after the quiet second no longer takes the settled state back.
test.each(["pointerdown", "keydown"])("nor does one of many quick ones (%s)", (press) => {
  for (let i = 0; i < 10; i++) {
    vi.advanceTimersByTime(300)
    at(press)
  }
  expect(told).toEqual([])
  vi.advanceTimersByTime(1000)
  at(press)
  expect(told).toEqual([true])
})
