/*
 * Checks how addresses and message text are interpreted: which links become routes into the app,
 * when a delivered route opens, and what is left of HTML, plain text and bot links. Most cases are
 * pure input and output. The delivery test is different, because routes.ts keeps the parked route
 * and the shell's readiness in module variables, so its steps build on one another and must stay
 * in order.
 */
import { afterEach, expect, test, vi } from "vitest"
import { APP_SCHEME } from "../base/config.ts"
import { listen } from "../base/window-events.ts"
import { apiBases } from "../net/mirrors.ts"
import {
  deliverRoute,
  htmlToPlain,
  internalRoute,
  linksIn,
  safeBotUrl,
  safeWebAppUrl,
  shellTakesRoutes,
} from "./links.ts"

/**
 * Exactly the 43 characters that the QR parser demands; the table cuts one off to get a refusal.
 */
const key = "k".repeat(43)
/**
 * 20 characters, within the 16 to 32 allowed for a call, and including both permitted signs, "-"
 * and "_".
 */
const id = "call-link_0123456789"
const handle = (value: string) => ({ kind: "handle", value })

test.each<[string, unknown]>([
  ["/@ivan", handle("ivan")],
  ["/@iv", null],
  ["/c/iv", handle("iv")],
  ["/c/i", null],
  ["/c/ivan/more", null],
  ["/join/A-b_9/", { kind: "join", value: "A-b_9" }],
  [`/call/${id}`, { kind: "call", value: id }],
  ["/call/short", null],
  ["/p/shop/@market", { kind: "shop", value: "market" }],
  ["/p/shop/market/", { kind: "shop", value: "market" }],
  ["/p/open/crypto_swap", { kind: "product", value: "crypto_swap" }],
  ["/p/escrow/120", { kind: "product", value: { key: "escrow", deal: 120 } }],
  ["/addstickers/Cats1", { kind: "stickers", value: { slug: "Cats1" } }],
  ["/p/escrow/new?seller=bob", null],
  [
    "/p/escrow/new?seller=@bobby&amount=1%20250,50%20%E2%82%BD&title=Bike",
    { kind: "deal", value: { seller: "bobby", amount: "1250,50", title: "Bike" } },
  ],
  [`/qr#c=abcdefgh&k=${key}`, { kind: "qr", value: { code: "ABCDEFGH", pub: key } }],
  [`/qr?c=ABCDEFGH&k=${key}`, null],
  [`/qr#c=ABCDEFGO&k=${key}`, null],
  [`/qr#c=ABCDEFG1&k=${key}`, null],
  [`/qr#c=ABCDEFGH&k=${key.slice(1)}`, null],
  [`${APP_SCHEME}://qr?c=abcdefgh&k=${key}`, { kind: "qr", value: { code: "ABCDEFGH", pub: key } }],
  [`${APP_SCHEME}://c/ivan?ref=1`, handle("ivan")],
  [`${APP_SCHEME}:c/ivan`, handle("ivan")],
  [`${APP_SCHEME}:call/${id}/`, { kind: "call", value: id }],
  [`${APP_SCHEME}:call/0123456789`, null],
  [`${APP_SCHEME}://p/shop/market`, null],
  [`${apiBases[1]}/@ivan`, handle("ivan")],
  ["https://elsewhere.example/@ivan", null],
  ["app://host/@ivan", handle("ivan")],
  ["javascript:alert(1)", null],
  ["http://[", null],
])("%s", (link, route) => {
  expect(internalRoute(link)).toEqual(route)
})

// Runs after a failure too, so fake timers can't leak into later tests.
afterEach(() => vi.useRealTimers())

test("a route that comes before the shell waits for it; the last one wins", () => {
  vi.useFakeTimers()
  const opened: unknown[] = []
  const stop = listen("vm:open-handle", (name) => opened.push(name))
  deliverRoute({ kind: "handle", value: "first" })
  deliverRoute({ kind: "handle", value: "second" })
  const leave = shellTakesRoutes()
  // The parked route is held for 300 ms after the shell takes over: nothing at 299, "second" at
  // 300. "third" then opens at once.
  vi.advanceTimersByTime(299)
  expect(opened).toEqual([])
  vi.advanceTimersByTime(1)
  deliverRoute({ kind: "handle", value: "third" })
  expect(opened).toEqual(["second", "third"])

  leave()
  deliverRoute({ kind: "handle", value: "fourth" })
  expect(opened).toHaveLength(2)
  // Signed out again within the 300 ms: the route still waits for the next shell.
  shellTakesRoutes()()
  // The timer finds that the shell has left and parks "fourth" again, unless a newer route has
  // taken the place meanwhile.
  vi.runAllTimers()
  expect(opened).toHaveLength(2)
  shellTakesRoutes()
  vi.runAllTimers()
  expect(opened).toEqual(["second", "third", "fourth"])
  stop()
})

// Entities are decoded in a single pass, so "&amp;lt;" ends as "&lt;", not "<". A number above
// 0x10ffff stays as written, because `String.fromCodePoint` would throw. A link whose text equals
// its address is written once.
test("html becomes plain text", () => {
  expect(
    htmlToPlain(
      "<b>Счёт</b><br/>5&nbsp;&lt; 6 &amp;lt; &#128512; &#x41; &#99999999; &copy; &constructor;<BR>" +
        "<a class=x href='https://a.example/?b'><i>тут</i></a> <a href=\"https://b.example\"><b>https://b.example</b></a>",
    ),
  ).toBe("Счёт\n5 < 6 &lt; 😀 &#x41; &#99999999; &copy; &constructor;\nтут (https://a.example/?b) https://b.example")
  // A tag needs a letter right after "<" or "</", so comparisons survive.
  expect(htmlToPlain("2 < 3 и 5 > 4")).toBe("2 < 3 и 5 > 4")
  expect(htmlToPlain(null)).toBe("")
  // A pattern for whole links takes minutes for this.
  expect(htmlToPlain("<a href='".repeat(2000))).toContain("href")
})

test("links of a text end before its punctuation", () => {
  // Closing punctuation is left out by the match itself, before duplicates are dropped, so both
  // spellings of a.example/x collapse into one. The scheme is matched in lower case, which
  // excludes the last address.
  expect(linksIn("«https://a.example/x».\nhttp://b.example/(1), https://a.example/x». HTTP://C.example")).toEqual([
    "https://a.example/x",
    "http://b.example/(1",
  ])
})

test("a bot opens neither scripts nor pages of our own", () => {
  expect(safeBotUrl("tg://resolve?domain=x")).toBe("tg://resolve?domain=x")
  // The result is the parser's normalised form: lower-case scheme and host, with a slash added.
  expect(safeBotUrl("HTTPS://Bot.example")).toBe("https://bot.example/")
  for (const link of ["javascript:alert(1)", "data:text/html,x", "intent://x", "/path"])
    expect(safeBotUrl(link)).toBeNull()

  expect(safeWebAppUrl("https://bot.example/app?x#y")).toBe("https://bot.example/app?x#y")
  for (const link of ["http://bot.example", "https://localhost:1", `${apiBases[0]}/x`, location.href, "x"])
    expect(safeWebAppUrl(link)).toBeNull()
})
