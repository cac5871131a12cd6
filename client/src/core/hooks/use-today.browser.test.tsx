import { expect, test, vi } from "vitest"
import { renderHook } from "vitest-browser-react"
import { useToday } from "./use-today.ts"

test("draws once for each new day, also after a night asleep, and not in between", async () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 1, 21, 0), toFake: ["Date", "setTimeout", "clearTimeout"] })
  const draw = vi.fn(useToday)
  const { act } = await renderHook(draw)
  const drawnAfter = async (pass: () => void) => {
    draw.mockClear()
    await act(async () => pass())
    return draw.mock.calls.length
  }
  expect(await drawnAfter(() => vi.advanceTimersByTime(3 * 3_600_000 - 1))).toBe(0)
  expect(await drawnAfter(() => vi.advanceTimersByTime(1))).toBe(1)

  // Timers stand still while the device sleeps.
  vi.setSystemTime(new Date(2026, 2, 3, 8, 0))
  expect(await drawnAfter(() => document.dispatchEvent(new Event("visibilitychange")))).toBe(1)
  vi.setSystemTime(new Date(2026, 2, 4, 8, 0))
  expect(await drawnAfter(() => vi.advanceTimersByTime(60_000))).toBe(1)
  vi.useRealTimers()
})
