/*
 * Draws ChatRow in a real browser and checks its gestures, the delivery mark, the draft line and
 * words that expire. Time is real here, so the sleeps wait out the row's own delays. Drafts live
 * outside the row and are kept by chat id, and the tests share chat 5, so a draft set in one has
 * to be cleared there.
 */
import type { Chat } from "@contract/chat.ts"
import type { Message } from "@contract/message.ts"
import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { setDraft } from "@/conversation/shared/drafts.ts"
import { sleep } from "@/core/base/async.ts"
import { fingers } from "../../../../tests/fakes/fingers.ts"
import { ChatRow } from "./chat-row.tsx"

const ME = 1
/**
 * One's own unread message by default; its id, 50, is what delivered_id is measured against below.
 */
const last = (more: Partial<Message> = {}) =>
  ({ id: 50, type: "text", content: "Привет", meta: {}, sender_id: ME, reads: [], ...more }) as Message
const chat = (more: Partial<Chat> = {}): Chat => ({ id: 5, type: "bot", name: "Погода", last_message: last(), ...more })

async function drawRow(first = chat()) {
  const [left, right] = [vi.fn(async () => {}), vi.fn(async () => {})]
  const actions = {
    onOpen: vi.fn(),
    onActions: vi.fn(),
    // Only the left side has an action, so a drag to the right shows what a row does without one.
    swipeLeft: () => ({ icon: "archive" as const, label: "В архив", run: left }),
    swipeRight: () => null,
  }
  const screen = await render(<ChatRow chat={first} meId={ME} actions={actions} />)
  return { left, right, actions, screen, face: screen.container.querySelector("button")! }
}

test("a finger moves the row only towards an action, and far enough runs it", async () => {
  const { face, left, actions } = await drawRow()
  const finger = fingers(face)
  // Places are written as x, y while the finger takes y first, hence the swaps. The shift is read
  // before the finger lifts, because the row goes back afterwards; the sleep lets it settle before
  // the next drag.
  const drag = async (...places: [x: number, y: number][]) => {
    finger.down(0)
    for (const [x, y] of places) finger.move(y, x)
    const shift = face.style.transform
    finger.up(...([places.at(-1)![1], places.at(-1)![0]] as [number, number]))
    await sleep(230)
    return shift
  }
  expect(await drag([-60, 0])).toBe("translateX(-60px)")
  expect(await drag([90, 0])).toBe("")
  // More down than across: the list scrolls.
  expect(await drag([-30, 25], [-90, 30])).toBe("")
  expect(left).not.toHaveBeenCalled()
  // Pulled by 300 pixels, the row follows for only 121.6, and the action still runs once.
  expect(await drag([-90, 0], [-300, 0])).toBe("translateX(-121.6px)")
  expect(left).toHaveBeenCalledOnce()
  expect(face.style.transform).toBe("")
  expect(actions.onOpen).not.toHaveBeenCalled()
})

test("a held row opens its actions and not the chat, and stays where it is", async () => {
  const { face, actions } = await drawRow()
  const finger = fingers(face)
  finger.down(0)
  // Held this long, the press has become a hold, so the move to -90 no longer shifts the row.
  await sleep(500)
  finger.move(0, -90)
  finger.up(0, -90)
  face.click()
  expect(actions.onActions).toHaveBeenCalledOnce()
  expect(actions.onOpen).not.toHaveBeenCalled()
  expect(face.style.transform).toBe("")
  // The click right after a hold is ignored; after this pause a click opens the chat again.
  await sleep(360)
  face.click()
  expect(actions.onOpen).toHaveBeenCalledOnce()
})

test("tells how far one's own last message has come", async () => {
  const group = (more: Partial<Chat>) => chat({ type: "group", last_message: last(), ...more })
  const { screen, actions } = await drawRow(group({}))
  // A null mark means that the row has no element with the img role at all.
  const shows = async (next: Chat, mark: string | null) => {
    await screen.rerender(<ChatRow chat={next} meId={ME} actions={actions} />)
    expect(screen.container.querySelector("[role=img]")?.getAttribute("aria-label") ?? null).toBe(mark)
  }
  await shows(group({ delivered_id: 49 }), "Отправлено")
  await shows(group({ delivered_id: 50 }), "Доставлено")
  // One's own entry among the reads doesn't count; the next line adds another reader, and the mark
  // changes.
  await shows(group({ last_message: last({ reads: [{ user_id: ME, read_at: "" }] }) }), "Отправлено")
  await shows(group({ last_message: last({ reads: [{ user_id: 2, read_at: "" }] }) }), "Прочитано")
  await shows(group({ last_message: last({ type: "system" }) }), null)
  await shows(chat({ type: "channel" }), null)
})

test("a draft shows in every row but the open chat's", async () => {
  // The line break and the space after it show as one space.
  setDraft(5, "Уже\n еду")
  const { screen, actions } = await drawRow()
  await expect.element(page.getByText("Черновик: Уже еду")).toBeVisible()
  await screen.rerender(<ChatRow chat={chat()} active meId={ME} actions={actions} />)
  await expect.element(page.getByText("Привет")).toBeVisible()
  // Left in place, the draft would stand in the next test's row too.
  setDraft(5, "")
})

test("words that delete themselves go when their time comes, also without a connection", async () => {
  const soon = new Date(Date.now() + 1000).toISOString()
  // Cutting to 19 characters turns 2030-01-02T03:04:05.678Z into 2030-01-02 03:04:05. The lost
  // milliseconds bring the end up to a second nearer, so it comes within a second.
  await drawRow(chat({ last_message: last({ expires_at: soon.slice(0, 19).replace("T", " ") }) }))
  await expect.element(page.getByText("Нет сообщений")).toBeVisible()
})
