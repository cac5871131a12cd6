/*
 * Feeds made-up screens and a fixed time zone to the key, which has to come out equal in both
 * orientations.
 */
import { expect, test, vi } from "vitest"
import { screenKey } from "./screen-key.ts"

test("the same phone gives the same key, however it is held", () => {
  vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions").mockReturnValue({
    timeZone: "Europe/Moscow",
  } as Intl.ResolvedDateTimeFormatOptions)
  const on = (width: number, height: number, ratio?: number) => {
    vi.stubGlobal("screen", { width, height })
    vi.stubGlobal("devicePixelRatio", ratio)
    return screenKey()
  }
  expect(on(844, 390, 3)).toBe("390x844@3|Europe/Moscow")
  expect(on(390, 844, 3)).toBe("390x844@3|Europe/Moscow")
  // 2.625 becomes 262.5 hundredths, rounded to 263, hence 2.63.
  expect(on(411.4, 914, 2.625)).toBe("411x914@2.63|Europe/Moscow")
  expect(on(1080, 2400)).toBe("1080x2400@1|Europe/Moscow")
  // A side of zero gives no key at all.
  expect(on(0, 844, 3)).toBe("")
})
