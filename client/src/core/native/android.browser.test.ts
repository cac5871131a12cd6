/*
 * Runs the phone wrappers in a real browser against a fake Android shell. A test sets what a
 * plugin answers, raises the shell's events, and then reads either the calls the shell got or the
 * window events and page state that followed. The fake and the imported modules are shared by all
 * the tests, so calls are emptied before each one, while module state such as an active call
 * session lives on and has to be ended by the test that began it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"
import { listen, type WindowEvents } from "../base/window-events.ts"

/**
 * Has to be in place before the wrappers load. That is why they come by a dynamic import: a static
 * one would be hoisted above this line.
 */
const shell = installPhoneShell({ platform: "android", plugins: undefined })
const native = await import("./native.ts")

beforeEach(() => {
  // Emptied in place, since the fake and the tests hold the same array.
  shell.calls.length = 0
})
afterEach(() => {
  vi.useRealTimers()
})

/** Records the details of window events until the test ends. */
function record(...names: (keyof WindowEvents)[]) {
  const seen: [string, unknown][] = []
  for (const name of names) listen(name, (detail) => seen.push([name, detail]))
  return seen
}

test("the shell's events reach the page", async () => {
  // What earlier runs left in storage could otherwise decide who the inviter is.
  localStorage.removeItem("vm_ref")
  sessionStorage.removeItem("vm_link_seen")
  // The link the app was launched with. It must be set before initNative, which leads to its being
  // taken.
  shell.answer("LaunchLink.take", { url: `${location.origin}/@first_friend` })
  const { shellTakesRoutes } = await import("../links/routes.ts")
  const { initNative } = await import("../session/init-native.ts")
  shellTakesRoutes()
  const seen = record("vm:net-changed", "vm:net-kick", "vm:open-handle", "app:state")

  await initNative()
  const root = document.documentElement
  expect(root.classList.contains("native") && root.classList.contains("native-android")).toBe(true)
  expect(shell.callsOf("GameOrientation.lock")).toEqual([{ orientation: "portrait" }])
  // splice(0) returns what was seen and empties the list, so each later check sees just the events
  // since the one before.
  expect(seen.splice(0)).toEqual([["vm:open-handle", { handle: "first_friend", outside: true }]])

  // One inviter for good; the same link opens as often as it is tapped.
  const link = `${location.origin}/@second_friend`
  shell.raise("App", "appUrlOpen", { url: link })
  shell.raise("App", "appUrlOpen", { url: link })
  expect(localStorage.getItem("vm_ref")).toBe("first_friend")
  expect(seen.splice(0)).toHaveLength(2)

  // Faked so that the gaps between the network reports are exact: they come at 0, 500 and 800 ms,
  // and the last one, of another type, at 800 ms too. Three equal reports give two pairs of change
  // and kick, so a repeat that follows too soon is dropped. The loss of the network gets through
  // at once, and without a kick, as there is nothing to reconnect to.
  vi.useFakeTimers()
  const wifi = { type: "wifi", vpn: false, dead: false }
  const none = { ...wifi, type: "none" }
  shell.raise("CallSession", "network", wifi)
  vi.advanceTimersByTime(500)
  shell.raise("CallSession", "network", wifi)
  vi.advanceTimersByTime(300)
  shell.raise("CallSession", "network", wifi)
  shell.raise("CallSession", "network", none)
  expect(seen.splice(0).map(([name, detail]) => [name, (detail as typeof wifi).type])).toEqual([
    ["vm:net-changed", "wifi"],
    ["vm:net-kick", "wifi"],
    ["vm:net-changed", "wifi"],
    ["vm:net-kick", "wifi"],
    ["vm:net-changed", "none"],
  ])

  shell.raise("Keyboard", "keyboardWillShow", { keyboardHeight: 301 })
  expect([root.style.getPropertyValue("--kb"), root.classList.contains("kb-open")]).toEqual(["301px", true])
  shell.raise("Keyboard", "keyboardWillHide")
  expect([root.style.getPropertyValue("--kb"), root.classList.contains("kb-open")]).toEqual(["0px", false])
})

test("the back button leaves the app only when no view takes it", async () => {
  vi.useRealTimers()
  // Stands for a view that handles the step back: preventing the event keeps the shell from being
  // asked to minimize or exit.
  const stop = listen("app:back", (_, event) => event.preventDefault())
  shell.raise("App", "backButton", { canGoBack: false })
  stop()
  expect(shell.calls).toEqual([])

  // Mocked, as a real step back would navigate the page that runs the tests.
  const back = vi.spyOn(history, "back").mockReturnValue()
  shell.raise("App", "backButton", { canGoBack: true })
  // While the app is locked, history isn't touched even though there is some: this press
  // minimizes, and so back is called once for the two presses.
  document.body.classList.add("vm-locked")
  shell.raise("App", "backButton", { canGoBack: true })
  document.body.classList.remove("vm-locked")
  await expect.poll(() => shell.callsOf("App.minimizeApp")).toHaveLength(1)
  expect(back).toHaveBeenCalledTimes(1)

  // When minimizing fails, leaving the app is the fallback.
  shell.answer("App.minimizeApp", new Error("not possible"))
  shell.raise("App", "backButton", { canGoBack: false })
  await expect.poll(() => shell.callsOf("App.exitApp")).toHaveLength(1)
})

// The columns are the case, what the shell answers about its pending call, and whether the ring
// has to be stopped by the older, general command.
test.each<[string, object | Error, boolean]>([
  ["a call of another chat goes on ringing", { event: "incoming", chatId: "8" }, false],
  ["the chat's own ring stops", { event: "incoming", chatId: "7" }, true],
  ["an answered call is left alone", { event: "accept", chatId: "7" }, false],
  ["a ring with nothing behind it stops", {}, true],
  ["so does one that nobody can ask about", new Error("gone"), true],
])("endCallRing on a shell without it: %s", async (_, pending, stopped) => {
  // A shell that doesn't know endRing rejects it, which sends endCallRing on to peek. An Error
  // given as the answer makes that call fail as well.
  shell.answer("IncomingCall.endRing", new Error("unknown"))
  shell.answer("IncomingCall.peek", pending)
  await native.endCallRing(7, "c1")
  // The chat's number goes to the shell as a string, and the pending chatId is compared in that
  // form: 7 matches "7" but not "8".
  expect(shell.callsOf("IncomingCall.endRing")).toEqual([{ chatId: "7", callId: "c1" }])
  expect(shell.callsOf("IncomingCall.stop")).toHaveLength(stopped ? 1 : 0)
})

test("after a call the loudspeaker comes back, but never into the next call", async () => {
  const route = { speaker: true, wired: false, bluetooth: false }
  shell.answer("CallSession.setSpeaker", route)
  // No session is active, so turning the loudspeaker off is refused: reforceSpeaker sends on: true
  // instead, and null is returned.
  expect(await native.setCallSpeaker(false)).toBeNull()
  expect(shell.callsOf("CallSession.setSpeaker")).toEqual([{ on: true }])

  vi.useFakeTimers()
  await native.startCallSession({ title: "" })
  expect(shell.callsOf("CallSession.start")).toEqual([{ video: false, title: "Звонок" }])
  // During a call the same request goes through as on: false, and the shell's route comes back.
  expect(await native.setCallSpeaker(false)).toEqual(route)
  await native.stopCallSession()
  // Stopping sends on: true at once and sets timers for 150, 500 and 1200 ms. By now the first two
  // have fired, and the next start must clear the third.
  await vi.advanceTimersByTimeAsync(500)
  await native.startCallSession()
  // Well past 1200 ms, so a timer that had survived would show as a fourth call. slice(2) skips
  // the two calls made before the stop.
  await vi.advanceTimersByTimeAsync(2000)
  // At once, after 150 and after 500 ms; the last one was called off.
  expect(shell.callsOf("CallSession.setSpeaker").slice(2)).toEqual([{ on: true }, { on: true }, { on: true }])
  // The session flag belongs to the module: left on, it would change how the speaker behaves in
  // later tests.
  await native.stopCallSession()
})

test("a listener can be removed before the shell has confirmed it", async () => {
  const seen: unknown[] = []
  const before = shell.listeners("CallSession", "pip")
  const remove = native.onCallSessionEvent("pip", (payload) => seen.push(payload))
  remove()
  // Gives the shell time to confirm the listener, which must then be taken off again, as its
  // remover was called before that.
  await new Promise((done) => setTimeout(done, 20))
  shell.raise("CallSession", "pip", { active: true })
  expect([seen, shell.listeners("CallSession", "pip")]).toEqual([[], before])
})

test("only the notifications of the given chats go", async () => {
  // Chat 12 is there to catch a match by prefix: "chat-1" is also the beginning of "chat-12".
  const notifications = [1, 2, 12].map((id) => ({ id, tag: `chat-${id}`, data: {} }))
  shell.answer("PushNotifications.getDeliveredNotifications", { notifications })
  await native.clearChatNotifications([])
  // No notification belongs to chat 3. As with the empty list, the shell isn't asked to remove
  // anything.
  await native.clearChatNotifications(3)
  expect(shell.callsOf("PushNotifications.removeDeliveredNotifications")).toEqual([])
  // Ids may be strings or numbers, mixed in one list.
  await native.clearChatNotifications(["1", 2])
  expect(shell.callsOf("PushNotifications.removeDeliveredNotifications")).toEqual([
    { notifications: notifications.slice(0, 2) },
  ])
})

test("a failing plugin gives the wrapper's nothing, the human check its error", async () => {
  for (const name of ["ScreenSecure.set", "CallSession.enterPip", "IncomingCall.setupStatus", "HumanCheck.start"])
    shell.answer(name, Object.assign(new Error("broken"), { code: "NO_SENSOR" }))
  expect(await native.setScreenshotsAllowed(false)).toBe(false)
  expect(await native.enterCallPip()).toBe(false)
  expect(await native.callSetupStatus()).toBeNull()
  // The code has to survive, so that the caller can tell why the check failed.
  await expect(native.startHumanCheck("x", () => {})).rejects.toMatchObject({ code: "NO_SENSOR" })
  // On Android the iPhone's audio wrappers answer with their empty values instead of throwing.
  expect(native.hasIosCallAudio()).toBe(false)
  expect(await native.getIosAudioRoute()).toBeNull()
})

test("the caller's picture is cut to a square of 256", async () => {
  // Wider than high, so scaling alone wouldn't give a square.
  const canvas = Object.assign(document.createElement("canvas"), { width: 600, height: 300 })
  canvas.getContext("2d")!.fillRect(0, 0, 600, 300)
  await native.setCallerProfile({ name: "Аня", avatarUrl: canvas.toDataURL() })
  // A source that can't be decoded as an image leaves the avatar empty, and the name is still
  // sent.
  await native.setCallerProfile({ name: "Аня", avatarUrl: "data:text/plain,x" })
  const [profile, plain] = shell.callsOf("IncomingCall.setProfile")
  expect(plain).toEqual({ name: "Аня", avatar: "" })
  const image = new Image()
  image.src = String(profile?.avatar)
  await image.decode()
  expect([image.width, image.height]).toEqual([256, 256])
})
