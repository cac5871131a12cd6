/*
 * Runs the push worker in a fake global scope and checks what it shows, closes, focuses and opens.
 * The worker is imported once and its listeners land in a map; hear() calls them by event name and
 * waits for their work, and push() and tap() build the events for it. Tests set windows and
 * ringing, which the fake scope reads at the time of the call.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest"
import type { PushPayload } from "../contract/push.ts"

type Listener = (event: object) => void

let windows: ReturnType<typeof makeWindow>[] = []
let ringing: { tag: string; close: () => void }[] = []
const listeners = new Map<string, Listener>()
const show = vi.fn()
const open = vi.fn()

function makeWindow(path: string, visibilityState = "hidden") {
  const window = {
    url: `https://vm.example${path}`,
    frameType: "top-level",
    visibilityState,
    focus: vi.fn(async () => window),
    postMessage: vi.fn(),
  }
  return window
}

beforeAll(async () => {
  // Has to stand before the import below: the worker adds its listeners to self while it loads,
  // and a static import would run before the stub.
  vi.stubGlobal("self", {
    addEventListener: (name: string, listener: Listener) => listeners.set(name, listener),
    clients: { matchAll: async () => windows, openWindow: open },
    registration: {
      showNotification: show,
      getNotifications: async ({ tag }: { tag: string }) => ringing.filter((notice) => notice.tag === tag),
    },
  })
  await import("./push-sw.ts")
})
beforeEach(() => {
  windows = []
  ringing = []
  show.mockClear()
  open.mockClear()
})

async function hear(name: string, event: object) {
  let work: Promise<unknown> | undefined
  // The promise given to waitUntil tells when the handler is done; awaiting it also makes a
  // failure in the handler fail the test.
  listeners.get(name)!({ ...event, waitUntil: (promise: Promise<unknown>) => (work = promise) })
  await work
}

async function push(payload?: PushPayload | string) {
  // A string goes in raw, so json() throws on "Просто текст" but turns "5" into a number. With no
  // payload at all, data is null, as in an empty push.
  const text = typeof payload === "string" ? payload : JSON.stringify(payload)
  await hear("push", { data: payload === undefined ? null : { json: () => JSON.parse(text), text: () => text } })
  return show.mock.lastCall as [title: string, options: Record<string, unknown>] | undefined
}
const tap = (data?: object) => hear("notificationclick", { notification: { data, close: () => {} } })

const ONCE = [120]
const RING = [500, 200, 500, 200, 500]
const options = (more: object) => expect.objectContaining(more)

// The end of a call shares its tag with the chat unless it is silent: chat-7 against call-7, where
// it replaces the ringing notice.
test.each([
  [undefined, "Vellomirk", { body: "", vibrate: ONCE }],
  ["Просто текст", "Vellomirk", { body: "Просто текст", data: {} }],
  ["5", "Vellomirk", { body: "5" }],
  [{ title: "Анна", data: { chat_id: 7 } }, "Анна", { tag: "chat-7", renotify: true, silent: false, vibrate: ONCE }],
  [{ data: { chat_id: 7, silent: true } }, "Vellomirk", { tag: "chat-7", renotify: false, silent: true }],
  [{ data: { order_id: 3 } }, "Vellomirk", { tag: "p2p-3" }],
  [{ data: { type: "call", chat_id: 7 } }, "Vellomirk", { tag: "call-7", requireInteraction: true, vibrate: RING }],
  [{ data: { type: "call" } }, "Vellomirk", { tag: "call-" }],
  [{ data: { type: "call_end", chat_id: 7 } }, "Vellomirk", { tag: "chat-7", requireInteraction: false }],
  [{ data: { type: "call_end", chat_id: 7, silent: true } }, "Vellomirk", { tag: "call-7", requireInteraction: false }],
] as const)("%j is shown", async (payload, title, expected) => {
  const [shownTitle, shown] = (await push(payload))!
  expect([shownTitle, shown]).toEqual([title, options(expected)])
  // Browsers throw on either.
  expect("renotify" in shown).toBe("tag" in shown)
  expect("vibrate" in shown).toBe(!shown.silent)
})

test("only a visible window of the app keeps a notification away", async () => {
  windows = [makeWindow("/privacy.html", "visible"), makeWindow("/get/", "visible"), makeWindow("/c/7")]
  expect(await push({})).toBeDefined()
  // Without this the notification just shown would still be the last call, and the next push would
  // seem to have shown it.
  show.mockClear()
  windows.push(makeWindow("/settings", "visible"))
  // Only call-7 belongs to the chat of the push, so its notice is closed once and call-8 goes on
  // ringing.
  ringing = [7, 8].map((id) => ({ tag: `call-${id}`, close: vi.fn() }))
  expect(await push({ data: { chat_id: 7 } })).toBeUndefined()
  // The call is over all the same.
  expect(ringing.map(({ close }) => vi.mocked(close).mock.calls.length)).toEqual([1, 0])
})

test("the casino's site counts as the app for deals of the exchange, and for nothing else", async () => {
  const casino = makeWindow("/casino/", "visible")
  windows = [casino]
  expect(await push({ data: { order_id: 3 } })).toBeUndefined()
  expect(await push({ data: { type: "call", chat_id: 7 } })).toBeDefined()
  await tap({ type: "call", chat_id: 7 })
  expect(open).toHaveBeenCalledWith("/?chat=7")
  expect(casino.focus).not.toHaveBeenCalled()
  await tap({ order_id: 3 })
  expect(casino.postMessage).toHaveBeenCalledWith({ type: "vm:open-p2p", order_id: 3 })
})

// An address to open wins over the chat only if it is absolute and leads under /p/, and then it
// loses its query and hash. A bare path can't be parsed without a base, so that row falls back to
// chat 7.
test.each([
  [undefined, "/", { type: "vm:open-chat", chat_id: null }],
  [{ chat_id: 7, order_id: 3 }, "/?chat=7", { type: "vm:open-chat", chat_id: 7 }],
  [{ order_id: 3 }, "/?p2p=3", { type: "vm:open-p2p", order_id: 3 }],
  [{ order_id: "3", p2p_case: true }, "/?p2pcase=3", { type: "vm:open-case", order_id: "3" }],
  [
    { open: "https://vm.example/p/escrow/5?a#b", chat_id: 7 },
    "/p/escrow/5",
    { type: "vm:open-link", url: "/p/escrow/5" },
  ],
  [{ open: "/p/escrow/5", chat_id: 7 }, "/?chat=7", { type: "vm:open-chat", chat_id: 7 }],
  [{ open: "https://vm.example/get/" }, "/", { type: "vm:open-chat", chat_id: null }],
])("a tap on %j leads there, in an open window or a new one", async (data, address, message) => {
  // The pay page is passed over by its address, the closed window refuses focus, and the third
  // takes the message, so the fourth is never tried.
  const [page, closed, app, other] = [makeWindow("/pay/"), makeWindow("/"), makeWindow("/"), makeWindow("/")]
  closed.focus.mockRejectedValue(new Error("gone"))
  windows = [page, closed, app, other]
  await tap(data)
  expect(app.postMessage.mock.calls).toEqual([[message]])
  for (const window of [page, closed, other]) expect(window.postMessage).not.toHaveBeenCalled()
  expect(open).not.toHaveBeenCalled()

  windows = [page]
  await tap(data)
  expect(open.mock.calls).toEqual([[address]])
})
