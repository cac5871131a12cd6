import type { Chat } from "@contract/chat.ts"
import { expect, test, vi } from "vitest"
import { createStore } from "zustand/vanilla"
import { formatTime } from "@/core/base/dates.ts"
import { chatMessage as message } from "../../../../../tests/harness/chat-message.ts"
import { chatFlags } from "../../model/chat-flags.ts"
import { createMessageTools } from "../../model/message-tools.ts"
import type { OpenScreen, RowMarks } from "../../model/open-screen.ts"
import type { ChatMessage, MessagePayload } from "../../shared/message.ts"
import { menuEntries } from "./menu-entries.ts"
import { placeMenu } from "./menu-place.ts"

const MY_ID = 1
const person = (id: number) => ({ id, username: `u${id}`, display_name: `Ю${id}` })
const photo = (text = ""): MessagePayload => ({ t: "image", name: "a.jpg", mime: "image/jpeg", text })
const mine = { sender_id: MY_ID, sender: person(MY_ID) }

/**
 * Holds just what building the entries reads. The composer and the tools are absent, which does no
 * harm as long as no entry that needs them is run; a test that runs one passes its own through
 * more.
 */
function openScreen(record: Partial<Chat> = {}, more: Partial<OpenScreen> = {}) {
  const chat = { id: 7, type: "direct", name: "Чат", peer: person(2), ...record } as Chat
  const rows = createStore<RowMarks>(() => ({ highlighted: null, picked: null, textPick: null, translations: {} }))
  return {
    chatId: 7,
    rows,
    app: createStore(() => ({ user: { id: MY_ID } })),
    chat: () => chat,
    // Computed from the same record that chat() returns, so a type, block or right given in a
    // table row shows up in both.
    flags: () => chatFlags(chat, { myId: MY_ID, gate: null }),
    ...more,
  } as unknown as OpenScreen
}

const box = { left: 10, right: 200, top: 300, bottom: 340 } as DOMRect
/**
 * Compares labels only. What an entry does needs a test of its own, like the one for album
 * captions.
 */
const labels = (msg: ChatMessage, chat: Partial<Chat> = {}, more = {}) =>
  menuEntries(openScreen(chat), { message: msg, onLink: false, at: { x: 0, y: 0 }, box, ...more }).map(
    ({ label }) => label,
  )

const admin = { my_role: "admin" } as const
/**
 * These three stand together wherever a message can be forwarded; the row for one view lists the
 * last two by themselves.
 */
const CHOOSE = ["Переслать", "Выбрать", "Напомнить"]
const TEXT = ["Копировать", "Выделить текст"]
const FOREIGN = [...TEXT, "Перевести"]
const group = { type: "group" } as const
const channel = { type: "channel" } as const
/**
 * The time in the expected label goes through formatTime as well, so the row doesn't depend on how
 * the machine writes it.
 */
const read = [{ user_id: 2, read_at: "2020-05-05 10:00:00" }]

// Each row gives a name, the message, the changes to a direct chat with person 2, and the labels
// from top to bottom. The default message comes from somebody else and has the id 50, which is why
// the delivered and pinned marks use that number.
test.each<[string, ChatMessage, Partial<Chat>, string[]]>([
  ["another's", message(), {}, ["Ответить", ...CHOOSE, ...FOREIGN, "Закрепить", "Удалить у меня"]],
  [
    "one's own, pinned",
    message({ ...mine, reactions: [{ emoji: "🔥", count: 3, me: false }] }),
    { delivered_id: 50, pinned: [{ id: 50 } as never] },
    [
      "Доставлено",
      "Ответить",
      ...CHOOSE,
      ...TEXT,
      "Изменить",
      "3 реакции",
      "Открепить",
      "Удалить у меня",
      "Удалить у всех",
    ],
  ],
  [
    "one's own, on its way",
    message({ ...mine, id: "tmp-1", pending: true, payload: photo("Мы") }),
    {},
    ["Копировать подпись", "Выделить текст", "Скопировать картинку", "Сохранить", "Удалить"],
  ],
  ["a failed one", message({ ...mine, id: "tmp-1", failed: "Нет" }), {}, [...TEXT, "Повторить", "Удалить"]],
  [
    "a sticker",
    message({ payload: { t: "text", text: "::stk:hi" } }),
    {},
    ["Ответить", ...CHOOSE, "Закрепить", "Удалить у меня"],
  ],
  [
    "a voice message",
    message({ payload: { t: "voice", name: "", mime: "", text: "" } }),
    {},
    ["Ответить", ...CHOOSE, "Расшифровать", "Закрепить", "Сохранить", "Удалить у меня"],
  ],
  [
    "for one view",
    message({ ...mine, payload: photo("тайна"), meta: { once: "image" }, reads: read }),
    {},
    [
      `Прочитано 5 мая в ${formatTime(read[0]!.read_at)}`,
      "Ответить",
      "Выбрать",
      "Напомнить",
      "Закрепить",
      "Удалить у меня",
      "Удалить у всех",
    ],
  ],
  [
    "in the saved chat",
    message(mine),
    { saved: true },
    ["Ответить", ...CHOOSE, ...TEXT, "Изменить", "Закрепить", "Удалить"],
  ],
  [
    "in a bot chat",
    message(mine),
    { type: "bot" },
    [...CHOOSE, ...TEXT, "Закрепить", "Удалить у меня", "Удалить у всех"],
  ],
  ["in a channel, read", message(), channel, [...CHOOSE, ...FOREIGN]],
  [
    "in a channel, led",
    message(),
    { ...channel, ...admin, can_post: true },
    ["Ответить", ...CHOOSE, ...FOREIGN, "Изменить", "Закрепить", "Удалить у всех"],
  ],
  [
    "in a silent group",
    message(mine),
    { ...group, perms: { send: false, pin: false } },
    ["Отправлено", ...CHOOSE, ...TEXT, "Удалить у меня", "Удалить у всех"],
  ],
  ["of whom one has blocked", message(), { blocked: true }, [...CHOOSE, ...FOREIGN, "Закрепить", "Удалить у меня"]],
  [
    "in a led group",
    message(),
    { ...group, ...admin, my_rights: { pin: false }, perms: { pin: false } },
    ["Ответить", ...CHOOSE, ...FOREIGN, "Пожаловаться", "Удалить у меня", "Удалить у всех"],
  ],
  [
    "read in a group",
    message({ ...mine, reads: [...read, { user_id: 3, read_at: "2020-05-06 10:00:00" }, { user_id: 1, read_at: "" }] }),
    group,
    ["Прочитали: 2", "Ответить", ...CHOOSE, ...TEXT, "Изменить", "Закрепить", "Удалить у меня", "Удалить у всех"],
  ],
])("the menu of a message %s", (_, msg, chat, expected) => expect(labels(msg, chat)).toEqual(expected))

test("the caption of an album is changed where it was written", () => {
  // The first photo has no caption and the second has, so editing the album's first part would be
  // caught.
  const albumItems = [message({ ...mine, payload: photo() }), message({ ...mine, id: 51, payload: photo("Море") })]
  const startEdit = vi.fn()
  // The album takes the id and the empty text of its first part.
  const album = { ...albumItems[0]!, albumItems }
  const screen = openScreen({}, { composer: { startEdit } } as never)
  const entries = menuEntries(screen, { message: album, onLink: false, at: { x: 0, y: 0 }, box })
  entries.find(({ label }) => label === "Изменить подпись")!.run!()
  // The composer must get the second part itself, not the album around it.
  expect(startEdit).toHaveBeenCalledExactlyOnceWith(albumItems[1])
})

test("the menu stands beside its message, and over it where nothing else is left", () => {
  const phone = { width: 390, height: 844 }
  const menu = { width: 250, height: 400 }
  const place = (more: object, size = phone) => placeMenu({ ...box, ...more }, menu, size)
  // Below: 340 + 8 = 348, and 348 + 400 = 748 ends before the limit of 844 - 12 = 832.
  expect(place({})).toEqual({ left: 10, top: 348, side: "left" })
  // Below it would end at 648 + 400 = 1048, past 832, so it goes above: 600 - 8 - 400 = 192.
  expect(place({ top: 600, bottom: 640 })).toEqual({ left: 10, top: 192, side: "left" })
  // 300 is beyond 45% of the width, 175.5, so the right edges meet: 380 - 250 = 130.
  expect(place({ left: 300, right: 380 })).toEqual({ left: 130, top: 348, side: "right" })
  // The message touches the window's edge, but the menu keeps its margin of 8.
  expect(place({ left: 0, right: 30 }).left).toBe(8)
  // The limit is 360 - 12 = 348. The menu doesn't fit below, and above it would start at -108, so
  // it begins at 52 and its list gets 348 - 52 - 64 = 232.
  expect(place({}, { width: 390, height: 360 })).toEqual({ left: 10, top: 52, side: "left", listHeight: 232 })
})

test("a quoted message is walked to, until it is there, gone or the walk is stopped", async () => {
  const state = { messages: [message({ id: 300 })], hasMore: true }
  // Lets go of the page that is being waited for. Each turn of the loop below replaces it, so the
  // test decides when a page arrives.
  let next = () => {}
  const loadOlderUntil = vi.fn(async (found: (page: ChatMessage[]) => boolean, { signal, onProgress }) => {
    for (const id of [200, 100]) {
      await new Promise<void>((resolve) => (next = resolve))
      // Looked at after the wait, so a stopped walk adds no message and the second walk starts
      // from the same single one.
      if (signal.aborted) return
      state.messages.unshift(message({ id }))
      onProgress(state.messages.length - 1)
      if (found([message({ id })])) return
    }
  })
  // Only message 300 can be shown at once; any other has to be searched for.
  const list = { showMessage: (id: number) => id === 300, jumpTo: vi.fn() }
  const toast = vi.fn()
  const conversation = { getState: () => state, loadOlderUntil }
  const tools = createMessageTools(openScreen({}, { list, toast, conversation } as never))

  await tools.findMessage(300)
  expect(loadOlderUntil).not.toHaveBeenCalled()

  const stopped = tools.findMessage(100)
  // Asked for while the first walk is still going on, it must not start a second one.
  await tools.findMessage(150)
  expect(loadOlderUntil).toHaveBeenCalledOnce()
  tools.getState().walk!.stop()
  // The stopped walk still waits for its page. Without this release it would never end, and the
  // await below would hang.
  next()
  await stopped
  expect(tools.getState().walk).toBeNull()

  const walk = tools.findMessage(100)
  // Works only because findMessage gets to loadOlderUntil before its first wait; otherwise this
  // would call the old, already used release.
  next()
  // The page with 200 has come and the walk goes on, as 100 isn't in it. Polling makes sure that
  // the next release is in place.
  await expect.poll(() => tools.getState().walk).toMatchObject({ label: "Ищем сообщение", loaded: 1 })
  next()
  await walk
  expect(list.jumpTo).toHaveBeenCalledExactlyOnceWith(100)
  expect(toast).not.toHaveBeenCalled()

  // Its neighbours are loaded: no walk brings it back.
  await tools.findMessage(150)
  // With 100, 200 and 300 loaded, 150 would have to be among them. The two calls are the stopped
  // walk and the finished one.
  expect(loadOlderUntil).toHaveBeenCalledTimes(2)
  expect(toast).toHaveBeenCalledExactlyOnceWith("Это сообщение удалено")
})
