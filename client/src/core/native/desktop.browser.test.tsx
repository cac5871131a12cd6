/*
 * Tests the desktop notices, the unread badge, the frame guard and the refocus after dialogs in a
 * real browser with a fake shell. Socket events go in through emit, window events through raise;
 * what comes out is read from Notice.shown and from the shell's recorded calls. Notices are made
 * asynchronously, so a test polls for one to appear and waits a short while to show that none
 * does. The account is created once and shared, so a privacy setting saved by one test stays on
 * the server for those after it.
 */
import type { Chat } from "@contract/chat.ts"
import type { SocketEvents } from "@contract/events.ts"
import type { Message } from "@contract/message.ts"
import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { renderHook } from "vitest-browser-react"
import { installDesktopShell } from "../../../../tests/fakes/desktop-shell.ts"
import { newPerson } from "../../../../tests/harness/people.ts"

/**
 * The bridge and the fake confirm must both exist before desktop.ts is imported: on loading, it
 * checks for refocus and binds whatever window.confirm is at that moment.
 */
const shell = installDesktopShell()
const systemConfirm = vi.fn(() => false)
window.confirm = systemConfirm
const { api } = await import("../net/api.ts")
const { getBase } = await import("../net/mirrors.ts")
const { saveSession } = await import("../net/session.ts")
const { setConversationLoader } = await import("../chats/conversation-loader.ts")
const { useFrameGuard } = await import("./desktop.ts")
const { inQuietHours, isMuteActive, useDesktopNotifications } = await import(
  "../notifications/desktop-notifications.ts"
)
// Loaded when first used, and then quicker than the tests wait.
await import("../notifications/desktop-notifier.ts")
const { listen, raise } = await import("../base/window-events.ts")
const { shellTakesRoutes } = await import("../links/routes.ts")
const { resetAccountMemory } = await import("../base/wipe.ts")

const { tokens, user } = await newPerson(getBase())
saveSession(tokens)
// Replaces the real conversation code: a row passes as its own message, and its content serves as
// the preview.
setConversationLoader(
  async () => ({ mapMessage: (row: Message) => row, previewText: (row: Message) => row.content }) as never,
)

class Notice {
  static permission = "granted"
  static shown: Notice[] = []
  onclick?: () => void
  onclose?: () => void
  constructor(
    public title: string,
    public options: NotificationOptions,
  ) {
    // A notice with the tag of an earlier one takes its place, as in browsers. The one replaced
    // isn't told through onclose.
    Notice.shown = [...Notice.shown.filter((old) => old.options.tag !== options.tag), this]
  }
  close() {
    Notice.shown = Notice.shown.filter((other) => other !== this)
    this.onclose?.()
  }
}
const texts = () => Notice.shown.map(({ title, options }) => `${title}: ${options.body}`)

/**
 * Holds one handler per event, so a second registration would displace the first. An emit with no
 * handler does nothing, which is why tests wait until the map is filled.
 */
const handlers = new Map<string, (payload: never) => void>()
const on = ((event: string, handler: (payload: never) => void) => {
  handlers.set(event, handler)
  return () => handlers.delete(event)
}) as never
const emit = <K extends keyof SocketEvents>(event: K, payload: unknown) => handlers.get(event)?.(payload as never)

const chats = [
  { id: 1, type: "direct", name: "Аня", unread: 1 },
  { id: 2, type: "group", name: "Дача", notify_mode: "mentions", members: [{ id: 50, display_name: "Пётр" }] },
  { id: 3, type: "direct", name: "Тихий", muted_until: "9999-12-31 23:59:59" },
  { id: 4, type: "direct", name: "Сервис", service: "shop" },
] as Chat[]

let focused = false
/**
 * Goes on counting across tests, so no message repeats the id of an earlier one.
 */
let lastId = 0
const message = (chat_id: number, meta: object = {}, more: object = {}) => {
  emit("message:new", { id: ++lastId, chat_id, sender_id: 50, type: "text", content: "привет", meta, ...more })
}

function messageWhileLocked() {
  document.body.classList.add("vm-locked")
  message(1)
}

/**
 * Chat 9 isn't in the list, so the message has no name to show until the chat arrives. It arrives
 * twice, and the table below expects a single notice.
 */
function firstMessage() {
  message(9)
  for (const _ of "ab") emit("chat:updated", { id: 9, type: "direct", name: "Незнакомка", unread: 1 })
}

/** The hook with its listeners on, for a person who hides nothing. */
async function notifications(props: { unread?: number; activeId?: number } = {}) {
  // Props given on a rerender are spread last and win over those of the first render.
  const hook = await renderHook(
    (now?: typeof props) => useDesktopNotifications({ chats, unread: 0, activeId: null, on, user, ...props, ...now }),
    { initialProps: {} },
  )
  await expect.poll(() => handlers.size).toBeGreaterThan(0)
  // These two set the privacy options directly: text may be shown, and no hours are quiet. Without
  // them a result would depend on what the server has stored.
  raise("vm:notify-text", true)
  raise("vm:quiet-hours", {})
  shell.calls.length = 0
  return hook
}

beforeEach(() => {
  focused = false
  Notice.shown = []
  vi.stubGlobal("Notification", Notice)
  // Reads the variable on each call, so a test can change the focus while the hook is mounted.
  vi.spyOn(document, "hasFocus").mockImplementation(() => focused)
})
afterEach(() => {
  vi.restoreAllMocks()
  document.body.classList.remove("vm-locked")
})

// The last two columns are the notices that must be shown and whether the shell is asked for
// attention. Chat 1 is open in every row, but the window has no focus, so its messages still count
// as unseen.
test.each<[string, () => void, string[], attention: boolean]>([
  ["a message", () => message(1), ["Аня: привет"], true],
  ["the first message of somebody new", firstMessage, ["Незнакомка: привет"], true],
  ["my own from another device", () => message(1, {}, { sender_id: user.id }), [], false],
  ["the open chat in a window at the back", () => message(1), ["Аня: привет"], true],
  ["a muted chat", () => message(3), [], false],
  ["a group that may only mention", () => message(2), [], false],
  ["a mention there", () => message(2, { mentions: [user.id] }), ["Дача: Пётр: привет"], true],
  ["an answer to me there", () => message(2, {}, { reply_to: { sender_id: user.id } }), ["Дача: Пётр: привет"], true],
  ["a locked app", messageWhileLocked, ["Аня: Новое сообщение"], true],
  ["nothing to preview", () => message(1, {}, { content: "" }), ["Аня: Новое сообщение"], true],
  ["a quiet order", () => emit("p2p:notice", { text: "Оплачено", quiet: true }), [], false],
  ["an order", () => emit("p2p:notice", { text: "Оплачено", order_id: 7 }), ["P2P: Оплачено"], true],
])("notices: %s", async (_, act, expected, attention) => {
  const { unmount } = await notifications({ activeId: 1 })
  act()
  // One too many would be there by then.
  await new Promise((done) => setTimeout(done, 20))
  await expect.poll(texts).toEqual(expected)
  await expect.poll(() => shell.callsOf("attention")).toHaveLength(attention ? 1 : 0)
  await unmount()
})

test("what is read needs no notice, here or on another device", async () => {
  const { unmount } = await notifications({ activeId: 1 })
  // The open chat in a focused window counts as read: neither a notice nor a call for attention.
  focused = true
  message(1)
  expect(shell.calls).toEqual([])
  focused = false
  message(1, { silent: true })
  await expect.poll(() => Notice.shown[0]?.options.silent).toBe(true)
  // The reader is this person on another device, so the notice here goes too.
  emit("message:read", { chat_id: 1, user_id: user.id })
  expect(texts()).toEqual([])
  // Read while the notice was being made.
  message(1)
  // Comes before the notice of the message above is finished. The notice must be dropped then and
  // not appear late.
  emit("chat:updated", { ...chats[0], unread: 0 })
  await new Promise((done) => setTimeout(done, 20))
  expect(texts()).toEqual([])
  message(1)
  await expect.poll(texts).toHaveLength(1)
  await unmount()
  resetAccountMemory()
  // After unmounting and the account reset, no listener is left and the notice still open is
  // closed.
  expect([handlers.size, texts()]).toEqual([0, []])
})

test("hidden text never shows, nor the sender, not even before the server has said so", async () => {
  await api("/api/privacy", { method: "PATCH", body: { notify_text: "hide", quiet_from: "00:00", quiet_to: "23:59" } })
  // From here the privacy settings can't be loaded. The notifier knows nothing of them and has to
  // treat the text as hidden.
  const offline = vi.spyOn(window, "fetch").mockRejectedValue(new TypeError("lost"))
  const { unmount } = await renderHook(() => useDesktopNotifications({ chats, unread: 0, activeId: null, on, user }))
  await expect.poll(() => handlers.size).toBeGreaterThan(0)
  // Begun after the notifier's question, it also fails after it.
  await expect(api("/api/privacy")).rejects.toThrow()
  // Chat 2 lets only mentions through, and mention_all counts as one.
  message(2, { mention_all: true })
  message(4)
  await expect.poll(() => texts()).toEqual(["Vellomirk: Новое сообщение", "Vellomirk: Новое уведомление"])
  offline.mockRestore()
  raise("vm:socket-connect")
  // Nothing tells when the settings have arrived, so every round sends a new message and looks at
  // its notice. It turns silent once the quiet hours are known, while its text stays hidden.
  await expect
    .poll(() => {
      message(4)
      return Notice.shown.at(-1)?.options
    })
    .toMatchObject({ silent: true, body: "Новое уведомление" })
  raise("vm:notify-text", true)
  message(1)
  await expect.poll(() => texts()).toContain("Аня: привет")
  raise("vm:notify-text", false)
  message(1)
  await expect.poll(() => texts()).not.toContain("Аня: привет")
  await unmount()
})

test("a service's notice opens its page, any other its chat", async () => {
  shellTakesRoutes()
  const opened: unknown[] = []
  listen("vm:open-shop", (name) => opened.push(name))
  listen("vm:open-chat", (id) => opened.push(id))
  const { unmount } = await notifications()
  // The first button leads to another site and is passed over; the second is a path within the
  // app, whose last part, "market", is the name the shop is opened by.
  message(4, { buttons: [{ url: "https://a.example" }, { url: "/p/shop/market" }] })
  await expect.poll(() => Notice.shown).toHaveLength(1)
  Notice.shown[0]?.onclick?.()
  message(1)
  await expect.poll(() => Notice.shown).toHaveLength(1)
  Notice.shown[0]?.onclick?.()
  // Each click brings the window to the front and closes its notice.
  expect([opened, shell.callsOf("show").length, Notice.shown]).toEqual([["market", 1], 2, []])
  await unmount()
})

test("a call's notice ends with the call", async () => {
  const { unmount } = await notifications()
  const from_user = { id: 50, display_name: "Пётр" }
  emit("call:incoming", { from_user })
  expect(texts()).toEqual(["Входящий звонок: Пётр"])
  // Neither of these two may end the notice: 51 is another caller, and 50 is here the id of a chat
  // that happens to equal the caller's.
  emit("call:taken", { from_user_id: 51 })
  emit("gcall:ended", { chat_id: 50 })
  expect(texts()).toHaveLength(1)
  raise("vm:call-ended")
  expect(texts()).toEqual([])

  emit("gcall:ring", { chat_id: 2, chat_name: "Дача", from_user })
  // The end of a call held in this window doesn't end a group's ring; that takes gcall:ended with
  // the ring's own chat id.
  raise("vm:call-ended")
  expect(texts()).toEqual(["Входящий звонок: Дача · Пётр"])
  emit("gcall:ended", { chat_id: 2 })
  expect(texts()).toEqual([])
  await unmount()
})

test("the badge follows the unread count", async () => {
  const { rerender, unmount } = await notifications()
  for (const unread of [7, 100, 0, 5]) await rerender({ unread })
  // The first render's count of 0 isn't among the four, as notifications() empties the calls after
  // mounting.
  await expect.poll(() => shell.callsOf("setBadge")).toHaveLength(4)
  await unmount()
  expect(shell.callsOf("setBadge")).toEqual([
    [7, expect.stringMatching(/^data:image\/png/)],
    [100, expect.stringMatching(/^data:image\/png/)],
    [0, null],
    [5, expect.anything()],
    [0, null],
  ])
})

test("the window takes the keyboard back after a system dialog", async () => {
  shell.calls.length = 0
  expect(window.confirm("?")).toBe(false)
  expect(systemConfirm).toHaveBeenCalledWith("?")
  // Polled because the refocus runs in a timer after the dialog has returned.
  await expect.poll(() => shell.callsOf("refocus")).toHaveLength(1)
  const { rerender, unmount } = await renderHook((on?: boolean) => useFrameGuard(on), { initialProps: true })
  await rerender(false)
  await rerender(true)
  await unmount()
  // The effect's cleanup sends false when the guard is switched off and again on unmounting; a
  // render with false sends nothing of its own.
  expect(shell.callsOf("frameGuard").flat()).toEqual([true, false, true, false])
})

// The start belongs to the quiet time and the end doesn't: 13:00 to 14:00 covers 13:00 but not
// 14:00. A start later than the end runs over midnight, equal times mean no quiet at all, and a
// missing time or one without its leading zero, such as 7:00, switches it off.
test.each([
  ["22:00", "07:00", "23:30", true],
  ["22:00", "07:00", "06:59", true],
  ["22:00", "07:00", "07:00", false],
  ["13:00", "14:00", "13:00", true],
  ["13:00", "14:00", "14:00", false],
  ["13:00", "13:00", "13:00", false],
  ["7:00", "14:00", "13:00", false],
  [null, "14:00", "13:00", false],
])("quiet from %s to %s at %s: %s", (from, to, at, quiet) => {
  // Without a zone the text is read as local time, so the result is the same wherever the test
  // runs.
  expect(inQuietHours(from, to, new Date(`2024-03-12T${at}:00`))).toBe(quiet)
})

test("a mute ends", () => {
  expect(isMuteActive({ muted_until: "9999-12-31 23:59:59" })).toBe(true)
  expect(isMuteActive({ muted_until: "2024-01-01 00:00:00" })).toBe(false)
  expect(isMuteActive({})).toBe(false)
})
