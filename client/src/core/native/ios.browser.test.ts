/*
 * Runs the iPhone side of the app in a browser against a fake shell: the launch link, the swipe
 * back from the edge, and the clearing of notifications. The order at the top matters: the shell
 * and its answers are set up first, and the app's modules are imported dynamically, because static
 * imports would run before any of that. `show` fills the page and records clicks in `pressed`;
 * `swipe` empties that list, plays one touch and returns what was clicked.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"
import { listen } from "../base/window-events.ts"

const shell = installPhoneShell({ platform: "ios" })
const link = `${location.origin}/@old_friend`
// The launch link is marked as seen already, as after a reload, so starting up must not open it
// again.
sessionStorage.setItem("vm_link_seen", link)
shell.answer("App.getLaunchUrl", { url: link })
const { initNative } = await import("../session/init-native.ts")
const { clearIosNotifications, retryIosNotificationClear } = await import("./native.ts")
const { shellTakesRoutes } = await import("../links/routes.ts")
const opened: unknown[] = []
// Listens before `initNative`, or a link opened during the start would go unnoticed.
listen("vm:open-handle", (name) => opened.push(name))
shellTakesRoutes()
await initNative()

const pressed: string[] = []
function show(html: string): void {
  document.body.innerHTML = html
  for (const element of document.querySelectorAll<HTMLElement>("[id]"))
    element.addEventListener("click", (event) => {
      event.stopPropagation()
      // A click made while the swipe's flag is unset gets a suffix, so comparing the bare ids also
      // checks that the flag was up.
      pressed.push(`${element.id}${window.__vmIosEdgeBack ? "" : " outside the swipe"}`)
    })
}

function swipe(x: number, dx: number, dy: number, target: Element = document.body): string[] {
  pressed.length = 0
  const touch = (x: number, y: number) => new Touch({ identifier: 1, target, clientX: x, clientY: y })
  const at = (type: string, touches: Touch[], changedTouches: Touch[]) =>
    target.dispatchEvent(new TouchEvent(type, { bubbles: true, touches, changedTouches }))
  at("touchstart", [touch(x, 100)], [touch(x, 100)])
  // A lifted finger is found in `changedTouches` alone; `touches` is empty by then.
  at("touchend", [], [touch(x + dx, 100 + dy)])
  // A copy, because the next swipe empties the shared array.
  return [...pressed]
}

beforeEach(() => show('<button title="Назад" id="back">‹</button>'))
afterEach(() => {
  document.body.innerHTML = ""
})

test("the link that launched the app opens once, a tapped one always", () => {
  expect(opened).toEqual([])
  // The same link as at launch, but now raised as a tap: having been seen doesn't hold it back.
  shell.raise("App", "appUrlOpen", { url: link })
  expect(opened).toEqual([{ handle: "old_friend", outside: true }])
})

// The numbers are the start x, the way right and the way down. From x = 10, 80 right and 50 down
// goes back, while 60 down or only 71 right does not.
test.each([
  ["from the edge", 10, 80, 50, ["back"]],
  ["too steep", 10, 80, 60, []],
  ["too short", 10, 71, 0, []],
  ["from further in", 30, 80, 0, []],
])("a swipe %s", async (_, x, dx, dy, result) => {
  expect(swipe(x, dx, dy)).toEqual(result)
  // The flag may outlast the swipe for a moment; waiting here keeps it out of the next case.
  await expect.poll(() => window.__vmIosEdgeBack).not.toBe(true)
})

// Each case offers several buttons, and the exact list proves that one at most was pressed. In the
// first, the last layer is hidden, so the backdrop below it is the topmost one showing.
test.each([
  [
    "the topmost layer that shows closes",
    `<button title="Назад" id="back">‹</button>
     <div class="vm-layer"><button title="Закрыть" id="lower">×</button></div>
     <div class="vm-layer"><div style="position:fixed;inset:0" class="sheet-backdrop" id="backdrop"></div></div>
     <div class="vm-layer" style="display:none"><button title="Закрыть" id="hidden">×</button></div>`,
    ["backdrop"],
  ],
  [
    "a call is made small, and nothing under it moves",
    `<button title="Назад" id="back">‹</button>
     <div class="call-overlay"><button id="mute">m</button><button aria-label="Свернуть звонок" id="small">v</button></div>`,
    ["small"],
  ],
  [
    "an overlay without a way out keeps the screen",
    '<div class="tour">x</div><button title="Назад" id="back">‹</button>',
    [],
  ],
  [
    "of two screens the last one goes back",
    '<button title="Назад" id="first">‹</button><button aria-label="Назад" id="last">‹</button>',
    ["last"],
  ],
])("%s", (_, html, result) => {
  show(html)
  expect(swipe(5, 100, 0)).toEqual(result)
})

test("a view that takes the step back, and what is swiped itself, keep the swipe", () => {
  const stop = listen("app:back", (_, event) => event.preventDefault())
  expect(swipe(5, 100, 0)).toEqual([])
  // Removed before the next swipes, whose empty results would otherwise come from this listener
  // and not from the touched element.
  stop()
  show('<button title="Назад" id="back">‹</button><div class="folders"><span>x</span></div><textarea></textarea>')
  expect(swipe(5, 100, 0, document.querySelector(".folders span")!)).toEqual([])
  expect(swipe(5, 100, 0, document.querySelector("textarea")!)).toEqual([])
})

test("clearing the notifications is repeated until it works", async () => {
  const name = "PushNotifications.removeAllDeliveredNotifications"
  shell.answer(name, new Error("busy"))
  await clearIosNotifications()
  shell.answer(name, undefined)
  await retryIosNotificationClear()
  await retryIosNotificationClear()
  // The failed try and the first retry make two calls; the second retry finds nothing pending and
  // makes none.
  expect(shell.callsOf(name)).toHaveLength(2)
})
