/*
 * Checks that onThisClock moves a deadline by the clock difference, keeping its 30 seconds, and
 * adds no time that wasn't told.
 */
import type { LivePrivate } from "@contract/broadcasts.ts"
import { expect, test } from "vitest"
import { onThisClock } from "./live-protocol.ts"

test("a host whose clock is an hour ahead has as long to answer as anybody", () => {
  const now = Date.now() - 3600_000
  const { answer_until = 0, minute_at } = onThisClock<Partial<LivePrivate>>({ now, answer_until: now + 30_000 })
  expect(Math.round((answer_until - Date.now()) / 1000)).toBe(30)
  expect(minute_at).toBeUndefined()
})
