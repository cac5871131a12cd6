import { expect, test } from "vitest"
import { applyMark, MARKDOWN_MARKS, type Marked, markOfKey } from "./markdown.ts"

const mark = (id: string) => MARKDOWN_MARKS.find((mark) => mark.id === id)!

/** The selection stands between "<" and ">". */
const read = (shown: string): Marked => {
  const [start, end] = [shown.indexOf("<"), shown.indexOf(">") - 1]
  return { text: shown.replace(/[<>]/g, ""), start, end }
}
const show = ({ text, start, end }: Marked) => `${text.slice(0, start)}<${text.slice(start, end)}>${text.slice(end)}`

test.each([
  ["b", "это <важно> всем", "это **<важно>** всем"],
  ["b", "это **<важно>** всем", "это <важно> всем"],
  ["i", "это< важно >всем", "это __<важно>__ всем"],
  ["s", "раз<  >два", "раз  ~~<>~~два"],
  ["l", "это <здесь>", "это [<здесь>](https://ya.ru)"],
  ["l", "<>", "[<https://ya.ru>](https://ya.ru)"],
])("the mark %s on %s", (id, before, after) => {
  expect(show(applyMark(read(before), mark(id), "ya.ru"))).toBe(after)
})

test("an address may hold the signs that end it in the text", () => {
  const link = applyMark(read("<тут>"), mark("l"), "https://a.ru/Лиса_(зверь)")
  expect(link.text).toBe("[тут](https://a.ru/Лиса_(зверь%29)")
})

test("a shortcut is its physical key, with Shift only where it belongs", () => {
  const press = (code: string, shiftKey = false) => markOfKey({ code, shiftKey, ctrlKey: true })?.id
  expect([press("KeyB"), press("KeyX", true), press("KeyX"), press("KeyB", true), press("Digit1")]).toEqual([
    "b",
    "s",
    undefined,
    undefined,
    undefined,
  ])
  expect(markOfKey({ code: "KeyB", shiftKey: false })).toBeUndefined()
})
