import { beforeEach, expect, test, vi } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { listen, type WindowEvents } from "../base/window-events.ts"
import { resetAccountMemory } from "../base/wipe.ts"

const shell = installPhoneShell({ platform: "android" })
const { saveSession } = await import("../net/session.ts")
const { getBase } = await import("../net/mirrors.ts")
const { initPush } = await import("./push.ts")
const { setConversationLoader } = await import("../chats/conversation-loader.ts")
const { shellTakesRoutes } = await import("../links/routes.ts")

const setPendingJump = vi.fn()
setConversationLoader(async () => ({ setPendingJump }) as never)
saveSession((await newPerson(getBase())).tokens)
shellTakesRoutes()

const opened: [string, unknown][] = []
for (const name of ["vm:open-chat", "vm:open-case", "vm:open-wallet", "vm:open-shop"] satisfies (keyof WindowEvents)[])
  listen(name, (detail) => opened.push([name, detail]))

beforeEach(() => {
  shell.calls.length = 0
  opened.length = 0
})

test("after a refusal nothing is registered", async () => {
  shell.answer("PushNotifications.checkPermissions", { receive: "prompt" })
  shell.answer("PushNotifications.requestPermissions", { receive: "denied" })
  await initPush()
  expect(shell.calls.map(({ method }) => method)).toEqual(["checkPermissions", "requestPermissions"])
})

test("however often somebody signs in, a token is sent once and hands the shell its key", async () => {
  shell.answer("PushNotifications.checkPermissions", { receive: "granted" })
  shell.answer("PushNotifications.createChannel", new Error("old phone"))
  await initPush()
  await initPush()
  expect(shell.callsOf("PushNotifications.createChannel").map((channel) => channel?.id)).toEqual([
    "messages",
    "messages_silent",
    "calls",
    "messages",
    "messages_silent",
    "calls",
  ])
  expect(shell.callsOf("PushNotifications.register")).toHaveLength(2)

  const fetches = vi.spyOn(window, "fetch")
  shell.raise("PushNotifications", "registration", { value: "token-1" })
  await expect.poll(() => shell.callsOf("NotifyBridge.setup")).toHaveLength(1)
  expect(shell.callsOf("NotifyBridge.setup")).toEqual([{ key: expect.stringMatching(/./), base: getBase() }])
  const bodies = fetches.mock.calls.map(([, init]) => JSON.parse(String(init?.body ?? "null")))
  expect(bodies).toEqual([{ token: "token-1", platform: "android", caps: ["nmsg"] }])

  // The next person's notifications begin after the last one's are gone.
  shell.calls.length = 0
  resetAccountMemory()
  await initPush()
  const steps = ["removeAllDeliveredNotifications", "register"]
  expect(shell.calls.map(({ method }) => method).filter((method) => steps.includes(method))).toEqual(steps)
})

test.each<[string, object, [string, unknown][]]>([
  ["a page of the app", { open: `${location.origin}/p/shop/market`, chat_id: "5" }, [["vm:open-shop", "market"]]],
  [
    "a chat, when the page is elsewhere",
    { open: "https://a.example/p/shop/market", chat_id: "5" },
    [["vm:open-chat", 5]],
  ],
  ["a dispute", { order_id: "9", p2p_case: "true" }, [["vm:open-case", 9]]],
  ["an order", { order_id: "9" }, [["vm:open-wallet", { p2p: "deals", deal: 9 }]]],
  ["the message of a reminder", { type: "reminder", chat_id: "5", msg_id: "77" }, [["vm:open-chat", 5]]],
])("a tap opens %s, once", async (_, data, events) => {
  shell.raise("PushNotifications", "pushNotificationActionPerformed", { notification: { data } })
  await expect.poll(() => opened).toEqual(events)
  if ("msg_id" in data) expect(setPendingJump).toHaveBeenCalledExactlyOnceWith(5, 77)
})

test("the end of a call stops its ring, unless another call rings here", async () => {
  const end = { data: { type: "call_end", chat_id: "5", call_id: "c" } }
  const stop = listen("vm:call-end-push", (_, event) => event.preventDefault())
  shell.raise("PushNotifications", "pushNotificationReceived", end)
  stop()
  shell.raise("PushNotifications", "pushNotificationReceived", end)
  await expect.poll(() => shell.callsOf("IncomingCall.endRing")).toEqual([{ chatId: "5", callId: "c" }])
})
