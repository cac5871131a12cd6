import { expect, test } from "vitest"
import { firstUrl } from "./link-previews.ts"

test.each([
  ["(смотри https://example.com/map).", "https://example.com/map"],
  ["«HTTPS://Example.com/a?b=1»", "HTTPS://Example.com/a?b=1"],
  ["http://a.example и http://b.example", "http://a.example"],
  ["example.com без схемы", null],
])("the address in %s", (text, url) => {
  expect(firstUrl(text)).toBe(url)
})
