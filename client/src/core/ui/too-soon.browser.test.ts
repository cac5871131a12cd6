import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { raise } from "../base/window-events.ts"
import "./base.css"
import { awaitPause, unasked } from "./too-soon.ts"

const pressed = vi.fn()
const button = () => page.getByText("Оплатить").element() as HTMLElement
/** Wherever it may fall. */
const press = () => page.getByText("Оплатить").click({ force: true })
let hasFocus = true

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] })
  vi.spyOn(document, "hasFocus").mockImplementation(() => hasFocus)
  document.body.innerHTML = "<section><button>Оплатить</button><textarea></textarea></section>"
  button().onclick = pressed
})
afterEach(() => {
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  vi.restoreAllMocks()
  pressed.mockClear()
})

test("what appears by itself takes no press in its first half second", async () => {
  unasked(document.querySelector("section"))
  await press()
  button().focus()
  await userEvent.keyboard("{Enter} ")
  expect(pressed).not.toHaveBeenCalled()
  vi.advanceTimersByTime(500)
  await userEvent.keyboard("{Enter} ")
  expect(pressed).toHaveBeenCalledTimes(2)
})

test("nor does a page that an address led to, until somebody has paused in it", async () => {
  awaitPause()
  for (let i = 0; i < 5; i++) {
    vi.advanceTimersByTime(900)
    await press()
  }
  // Who has come to write isn't held up. What was written before doesn't go out.
  document.querySelector("textarea")!.focus()
  await userEvent.keyboard("{Enter}Да, да{Enter}")
  expect(document.querySelector("textarea")!.value).toBe("Да, да\n")

  // The PIN pad stands before it, and takes presses; or another window does.
  document.body.classList.add("vm-locked")
  vi.advanceTimersByTime(5000)
  await press()
  document.body.classList.remove("vm-locked")
  expect(pressed).toHaveBeenCalledOnce()
  raise("vm:unlocked")
  hasFocus = false
  vi.advanceTimersByTime(5000)
  await press()
  hasFocus = true
  window.dispatchEvent(new Event("focus"))
  vi.advanceTimersByTime(999)
  expect(pressed).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(1)
  await press()
  expect(pressed).toHaveBeenCalledTimes(2)
})
