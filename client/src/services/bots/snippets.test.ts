/*
 * Checks that addresses built for bot code keep the API base's host and port, in method URLs and
 * in both forms of each snippet.
 */
import { expect, test } from "vitest"
import { linkSnippets, methodUrl, originOf } from "./snippets.ts"

// In the phones' shells the page itself comes from "localhost".
test("code asks the service, wherever the page comes from", () => {
  const base = "https://m.example:8443/bot<token>/"
  expect(methodUrl(base, "1:a", "getMe")).toBe("https://m.example:8443/bot1:a/getMe")
  for (const { shown, copied } of linkSnippets(originOf(base), `1:${"a".repeat(30)}`)) {
    // `match` gives null when there is no address, so a snippet without one makes the test throw
    // instead of passing.
    expect(`${shown}\n${copied}`.match(/https?:\/\/[^/"<]+/g)!.every((url) => url === "https://m.example:8443")).toBe(
      true,
    )
  }
})
