/*
 * Feeds the clock module answers from a simulated service and checks that picked times shift by
 * the clock's error in whole minutes and come back unchanged. Each case starts with a fresh
 * module, since the offset is kept there.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"

const HOUR = 3_600_000
const real = Date.parse("2026-03-01T12:00:00.700Z")

/** A device whose clock is so far ahead, after answers that took so long. */
async function clockOf(deviceAhead: number, ...answers: number[]) {
  vi.resetModules()
  const clock = await import("./service-clock.ts")
  for (const [n, took] of answers.entries()) {
    const asked = real + deviceAhead + n * 1000
    vi.setSystemTime(asked + took)
    // The answer is made halfway through the wait, and `toUTCString` drops its milliseconds. An
    // hour behind with 400 ms gives an offset of one hour less 1.1 s, which rounds to the full
    // hour.
    clock.noteServiceTime(new Date(real + n * 1000 + took / 2).toUTCString(), asked)
  }
  return clock
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] })
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  ["an hour behind", -HOUR, [400, 80, 3000], HOUR],
  ["a day ahead", 24 * HOUR, [80], -24 * HOUR],
  ["right, on a slow line", 0, [9000, 80, 60_000], 0],
  ["right, and asleep before the answer", 0, [80, 8 * HOUR], 0],
  ["wrong by less than anybody sees", 20_000, [80], 0],
])("a clock that is %s: what is picked is meant by it, and shown by it", async (_, ahead, answers, moved) => {
  const { toServiceTime, fromServiceTime } = await clockOf(ahead, ...answers)
  const picked = new Date("2026-03-01T20:00:00Z")
  expect(Date.parse(toServiceTime(picked)) - picked.getTime()).toBe(moved)
  expect(fromServiceTime(toServiceTime(picked))).toEqual(picked)
})

test("without the header the device's clock counts", async () => {
  const { noteServiceTime, toServiceTime } = await clockOf(0)
  noteServiceTime(null, real)
  expect(toServiceTime(new Date(real))).toBe("2026-03-01T12:00:00.700Z")
})
