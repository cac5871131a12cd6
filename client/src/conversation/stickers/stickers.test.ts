import { afterEach, expect, test, vi } from "vitest"
import { splitGraphemes } from "./emoji.ts"
import { parseStickerText, stickerLabel } from "./sticker-text.ts"

afterEach(() => vi.unstubAllGlobals())

test.each([
  ["::stk:hi", "hi"],
  ["  ::stk:hi\n", "hi"],
  ["::stk:u42", "u42"],
  ["::stk:u1234567890123", null],
  ["::stk:U42", null],
  ["::stk:Hi", null],
  ["::stk:nope", null],
  ["::stk:hi there", null],
  ["Привет ::stk:hi", null],
  [undefined, null],
])("the text %j is the sticker %j", (text, id) => expect(parseStickerText(text)).toBe(id))

test.each([
  ["coin", "VLM"],
  ["u7", "Стикер"],
  ["constructor", "Стикер"],
])("%s is called %s", (id, label) => expect(stickerLabel(id)).toBe(label))

test("emoji are split as they are seen, also where the browser can't tell", () => {
  expect(splitGraphemes("❤️ 👍\n🇷🇺")).toEqual(["❤️", "👍", "🇷🇺"])
  vi.stubGlobal("Intl", {})
  expect(splitGraphemes("❤️ 👍")).toEqual(["❤", "👍"])
})
