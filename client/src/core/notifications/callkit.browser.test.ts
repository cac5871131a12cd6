/*
 * Runs sign-in and the switch for system calls against a fake iPhone shell, with requests going on
 * to the real fetch. A spy on fetch notes those that carry a push token and lets a test spoil the
 * answer. The modules are loaded once, so what they remember of the token and their listeners
 * outlasts a sign-in, which the first test relies on.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { installPhoneShell } from "../../../../tests/fakes/phone-shell.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import { listen } from "../base/window-events.ts"
import { resetAccountMemory } from "../base/wipe.ts"

/**
 * Must be in place before the modules below are loaded, hence their dynamic imports: callkit.ts
 * looks up its plugin once, while it loads.
 */
const shell = installPhoneShell({
  platform: "ios",
  answers: {
    "CallKit.state": { enabled: true, token: "phone" },
    "CallKit.enable": ({ on }: { on: boolean }) => ({ enabled: on, token: "phone" }),
    "PushNotifications.checkPermissions": { receive: "denied" },
    "PushNotifications.requestPermissions": { receive: "denied" },
  },
})
const { saveSession } = await import("../net/session.ts")
const { getBase } = await import("../net/mirrors.ts")
const { initPush } = await import("./push.ts")
const { setCallKit } = await import("./callkit.ts")

/**
 * Taken before the spy replaces fetch; otherwise the spy would call itself.
 */
const load = window.fetch.bind(window)
const requests: string[] = []
let change = async (response: Response) => response
vi.spyOn(window, "fetch").mockImplementation(async (address, init) => {
  // A DELETE names no platform, so its entry is trimmed to "DELETE phone".
  const { token, platform = "" } = JSON.parse(String(init?.body ?? "{}"))
  if (token) requests.push(`${init?.method} ${token} ${platform}`.trim())
  // The change comes after the real request: a test that throws here loses the answer, not what
  // the server did.
  return change(await load(address, init))
})
const signIn = async () => saveSession((await newPerson(getBase())).tokens)

beforeEach(() => {
  requests.length = 0
  shell.calls.length = 0
})

test("each account on the phone gets its calls, also where notifications were refused", async () => {
  const answered: unknown[] = []
  listen("vm:accept-call", (chatId) => answered.push(chatId))
  // The number 5 is passed on as the text "5"; the event without a chat is dropped.
  shell.answer("CallKit.takePending", { events: [{ event: "answer", chat_id: 5 }, { event: "answer" }] })
  await signIn()
  await initPush()
  await expect.poll(() => answered).toEqual(["5"])
  // Whoever loads later finds it here.
  expect(sessionStorage.getItem("vm:accept-call")).toBe("5")
  // Otherwise the second sign-in would take up the same call again.
  shell.answer("CallKit.takePending", undefined)
  // This token is registered already, so it must add no request to the two expected below.
  shell.raise("CallKit", "token", { token: "phone" })

  // Forgets which token was registered. Without it the second account would send none, as the
  // phone's token is the same.
  resetAccountMemory()
  await signIn()
  await initPush()
  await expect.poll(() => requests).toEqual(["POST phone voip", "POST phone voip"])
  // The second sign-in must not listen again, or each call would be reported twice.
  expect(shell.listeners("CallKit", "call")).toBe(1)
})

test("calls that the server can't send to this phone are off, and it is said", async () => {
  await signIn()
  expect(await setCallKit(false)).toBe(false)
  change = async () => {
    throw new TypeError("lost")
  }
  await expect(setCallKit(true)).rejects.toThrow("Нет соединения с сервером")
  change = async (response) => response
  // The last entry is the phone being switched back after the server's answer was lost.
  expect(shell.callsOf("CallKit.enable")).toEqual([{ on: false }, { on: true }, { on: false }])
  // The token may have arrived though its answer was lost.
  expect(requests.at(-1)).toBe("DELETE phone")
  // The failed try left no token marked as registered, so this one sends it anew.
  expect(await setCallKit(true)).toBe(true)
})
