import { afterEach, expect, test } from "vitest"
import { createStore } from "zustand/vanilla"
import type { Conversation } from "../engine/conversation.ts"
import css from "../screen/list/message-list.module.css"
import type { ChatMessage } from "../shared/message.ts"
import { createListScroll } from "./list-scroll.ts"
import type { RowMarks } from "./open-screen.ts"

const message = (id: number, sender_id = 2) => ({ id, sender_id, meta: {} }) as ChatMessage
const IN_OTHER_TOPIC = 3
const frames = async (count = 3) => {
  for (let i = 0; i < count; i++) await new Promise(requestAnimationFrame)
}

let close = () => {}
afterEach(() => close())

/** 100 rows of 40 px in a window of 400 px. `anchoring`: whether the browser keeps places by itself; some don't. */
async function open(anchoring: "auto" | "none" = "auto") {
  const area = document.createElement("div")
  area.style.cssText = "height: 400px; width: 300px; display: flex"
  area.innerHTML = `<div class="${css.box}" style="overflow-anchor: ${anchoring}"><div class="${css.content}"><div class="${css.rows}"></div></div></div>`
  const box = area.firstElementChild as HTMLElement
  const content = area.querySelector<HTMLElement>(`.${css.rows}`)!
  document.body.append(area)

  const engine = createStore(() => ({ messages: [] as ChatMessage[] }))
  let seen = 0
  const conversation = { ...engine, markSeen: () => seen++ } as unknown as Conversation
  const rows = createStore<RowMarks>(() => ({ highlighted: null, picked: null, textPick: null, translations: {} }))
  const atBottom = { current: true }
  const toasts: string[] = []
  const toast = (text: unknown) => void toasts.push(String(text))
  const isShown = ({ sender_id }: ChatMessage) => sender_id !== IN_OTHER_TOPIC
  const list = createListScroll({ atBottom, conversation, rows, isShown, myId: () => 1, toast })

  const makeBlock = (from: number, to: number) => {
    const block = document.createElement("div")
    for (let id = from; id < to; id++) {
      block.insertAdjacentHTML("beforeend", `<div id="msg-${id}" style="height: 40px">${id}</div>`)
    }
    return block
  }
  const add = (from: number, to: number, where: "append" | "prepend" = "append", sender?: number) => {
    content[where](makeBlock(from, to))
    const added = Array.from({ length: to - from }, (_, index) => message(from + index, sender))
    engine.setState(({ messages }) => ({
      messages: where === "append" ? [...messages, ...added] : [...added, ...messages],
    }))
    list.settle()
  }
  add(1000, 1100)
  const detach = list.attach(box, content)
  close = () => {
    detach()
    area.remove()
  }
  await frames()
  const row = (id: number) => document.getElementById(`msg-${id}`)!
  return {
    area,
    box,
    engine,
    list,
    rows,
    atBottom,
    toasts,
    add,
    row,
    seen: () => seen,
    /** Of the row within the window. */
    top: (id: number) => Math.round(row(id).getBoundingClientRect().top - box.getBoundingClientRect().top),
    async scrollTo(distance: number) {
      box.scrollTop = -distance
      await frames()
    },
  }
}

test.each(["auto", "none"] as const)(
  "what is read stays in its place, whatever changes around it (%s)",
  async (how) => {
    const { area, add, row, top, scrollTo, list, atBottom, seen } = await open(how)
    await scrollTo(2000)
    const place = top(1050)
    add(900, 1000, "prepend")
    await frames()
    expect(top(1050)).toBe(place)
    row(1010).style.height = "300px"
    row(1090).style.height = "300px"
    await frames()
    expect(top(1050)).toBe(place)
    // Two messages within the time of one frame.
    add(1100, 1101)
    await frames(1)
    add(1101, 1103)
    await frames()
    expect([top(1050), list.getState()]).toEqual([place, { away: true, fresh: 3 }])

    area.style.height = "250px"
    await frames()
    expect(top(1050)).toBe(place - 150)
    area.style.height = "400px"
    await frames()
    expect(top(1050)).toBe(place)

    // The app is locked for a while.
    const before = seen()
    area.style.display = "none"
    await frames()
    add(1103, 1105)
    await frames()
    area.style.display = "flex"
    await frames()
    expect([top(1050), atBottom.current, seen()]).toEqual([place, false, before])
  },
)

test("at the newest message the list follows it, and marks it as seen", async () => {
  const { area, box, engine, add, row, scrollTo, list, atBottom, seen } = await open()
  await scrollTo(60)
  expect(atBottom.current).toBe(true)
  add(1100, 1101)
  row(1090).style.height = "300px"
  area.style.height = "250px"
  await frames()
  expect([box.scrollTop, list.getState()]).toEqual([0, { away: false, fresh: 0 }])

  await scrollTo(1000)
  add(1101, 1102, "append", 1)
  expect(list.getState().fresh).toBe(0)
  add(1102, 1103, "append", IN_OTHER_TOPIC)
  add(1103, 1105)
  expect(list.getState().fresh).toBe(2)
  // An own one that couldn't be sent stays below whatever comes.
  const failed = { ...message(0, 1), id: "tmp-a" }
  engine.setState(({ messages }) => ({ messages: [...messages, failed] }))
  engine.setState(({ messages }) => ({ messages: [...messages.slice(0, -1), message(1105), failed] }))
  expect(list.getState().fresh).toBe(3)
  const before = seen()
  await scrollTo(40)
  expect([list.getState().fresh, seen() > before]).toEqual([0, true])
})

test("the way down leads to the newest message, also when rows grow as they are drawn", async () => {
  const { add, box, list, row, scrollTo } = await open()
  await scrollTo(1500)
  add(1100, 1103)
  list.pressDown()
  await frames()
  row(1102).style.height = "150px"
  await expect.poll(() => box.scrollTop).toBe(0)
  expect(list.getState()).toEqual({ away: false, fresh: 0 })

  await frames()
  await scrollTo(1500)
  list.pressDown()
  await frames()
  box.dispatchEvent(new WheelEvent("wheel"))
  await scrollTo(1000)
  expect([box.scrollTop, list.getState().away]).toEqual([-1000, true])
})

test("a jump ends with the message in the middle, and tells when there is none", async () => {
  const { area, box, list, top, rows, toasts, atBottom, row } = await open()
  list.jumpTo(1020)
  // Blocks near the new place get their real heights only now.
  row(1060).style.height = "500px"
  await frames(10)
  expect([top(1020), rows.getState().highlighted, atBottom.current]).toEqual([180, 1020, false])
  // Near ones are glided to, wherever their place moves on the way.
  list.jumpTo(1030)
  await frames()
  row(1025).style.height = "200px"
  await expect.poll(() => top(1030)).toBe(180)
  list.jumpTo(5)
  expect(toasts).toEqual(["Сообщение не загружено — прокрутите выше"])
  list.showFrom(row(1099))
  await frames(10)
  expect(atBottom.current).toBe(true)

  // The unread messages turn out to begin further up. Whoever hasn't scrolled since is led there.
  list.showFrom(row(1050))
  list.showFrom(row(1040), { isCorrected: true })
  await frames(10)
  expect(top(1040)).toBe(0)
  box.dispatchEvent(new WheelEvent("wheel"))
  list.showFrom(row(1010), { isCorrected: true })
  await frames(10)
  expect(top(1040)).toBe(0)

  // The chat was opened behind the app lock.
  area.style.display = "none"
  list.jumpTo(1020)
  await frames(10)
  expect(atBottom.current).toBe(false)
  area.style.display = "flex"
  await expect.poll(() => top(1020)).toBe(180)
})
