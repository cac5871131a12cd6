/*
 * Runs questions, sheets and toasts in a real browser and checks what the asker gets back for
 * every way a question can end here: a button, Enter, Escape, the backdrop, a newer question, an
 * abort signal or the host's unmounting. The tests start a question without awaiting it, act on
 * the page and only then await the promise, since awaiting first would block for ever. What lies
 * on top is checked by asking the document which element is at a point, because visibility alone
 * doesn't prove that a press would arrive.
 */
import { useState } from "react"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { fingers } from "../../../../tests/fakes/fingers.ts"
import { askConfirm, askText, Confirm, Sheet, ToastProvider, useToast } from "./kit.ts"
import type { ShowToast } from "./toasts.tsx"

/**
 * Does nothing until `TakeToast` has rendered inside a provider and put the real function here, so
 * that a test can show toasts from outside React.
 */
let toast: ShowToast = () => {}
function TakeToast() {
  toast = useToast()
  return null
}
const button = (name: string) => page.getByRole("button", { name })

test("yes, no, Escape and the backdrop answer a question; one that is displaced gets a no", async () => {
  await render(<ToastProvider />)
  const yes = askConfirm("Точно?")
  await expect.element(page.getByRole("dialog", { name: "Точно?" })).toBeVisible()
  // A plain string becomes the question's `text`: the paragraph then names the dialog, and no
  // heading is drawn.
  expect(page.getByRole("heading").elements()).toHaveLength(0)
  await button("Готово").click()
  expect(await yes).toBe(true)

  const no = askConfirm({ title: "Удалить?", confirmLabel: "Удалить", danger: true })
  await expect.element(button("Удалить")).toHaveClass("danger")
  await button("Отмена").click()
  expect(await no).toBe(false)

  // The host holds one question and cancels the one before. The second displaces the first, which
  // gets false, and the third displaces the second, which gets null, the "no" of a text question.
  const displaced = [askConfirm("Первый"), askText({ title: "Второй" })]
  // The sign after the name would turn the amount around. It is removed before drawing, so the
  // exact match below finds the text without it.
  const last = askConfirm("Анна\u202e: 91 USDT")
  expect(await Promise.all(displaced)).toEqual([false, null])
  await expect.element(page.getByText("Анна: 91 USDT", { exact: true })).toBeVisible()
  await userEvent.keyboard("{Escape}")
  expect(await last).toBe(false)

  const gone = new AbortController()
  const needless = askConfirm({ title: "Вы оплатили?", until: gone.signal })
  await expect.element(page.getByText("Вы оплатили?")).toBeVisible()
  gone.abort()
  expect(await needless).toBe(false)
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()

  // A text question that is left gives null, which keeps it apart from an empty text that was
  // confirmed.
  const beside = askText({})
  await expect.poll(() => document.querySelector(".sheet-backdrop")).not.toBeNull()
  document.querySelector<HTMLElement>(".sheet-backdrop")!.click()
  expect(await beside).toBeNull()
})

test("a text is trimmed, limited, required where told, and Enter sends only one line", async () => {
  await render(<ToastProvider />)
  // The two blanks count towards the limit of 5, so only three typed letters fit. They alone don't
  // satisfy `required`: the first Enter does nothing, and trimming then leaves "Анн".
  const required = askText({ title: "Имя", required: true, maxLength: 5, initial: "  " })
  const field = page.getByRole("textbox")
  await expect.element(field).toHaveFocus()
  await expect.element(button("Готово")).toBeDisabled()
  await userEvent.keyboard("{Enter}")
  await userEvent.keyboard("Аннабель{Enter}")
  expect(await required).toBe("Анн")

  const empty = askText({})
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard("{Enter}")
  expect(await empty).toBe("")

  const lines = askText({ multiline: true, initial: "Раз" })
  await expect.element(field).toHaveFocus()
  // Marked with the mouse to beyond the box: the click then belongs to what lies around it.
  fingers(field.element(), "mouse").down(0)
  const beside = document.querySelector(".sheet-backdrop")!
  // A click with `detail` 1 after a press inside the box has to be ignored. Were it taken for a
  // press on the backdrop, the question would end with null and the typing below would go nowhere.
  beside.dispatchEvent(new MouseEvent("click", { bubbles: true, detail: 1 }))
  await userEvent.keyboard("{Control>}{End}{/Control}{Enter}два")
  await button("Готово").click()
  expect(await lines).toBe("Раз\nдва")
})

test("without a provider, and when it goes, nobody waits for an answer", async () => {
  // Without a host, `askConfirm` falls back to the browser's blocking box, which would halt the
  // test if it weren't replaced. A text question has no such fallback and gives null.
  const box = vi.spyOn(window, "confirm").mockReturnValue(true)
  expect(await askText({})).toBeNull()
  expect(await askConfirm({ title: "Выйти?" })).toBe(true)
  expect(box).toHaveBeenCalledWith("Выйти?")
  const screen = await render(<ToastProvider />)
  const open = askConfirm("Ещё здесь?")
  await expect.element(page.getByText("Ещё здесь?")).toBeVisible()
  // Unmounting runs the host's cleanup, which cancels the open question; otherwise its promise
  // would stay pending.
  await screen.unmount()
  expect(await open).toBe(false)
})

function DeleteChat() {
  const [sheet, setSheet] = useState(true)
  const [asked, setAsked] = useState(true)
  return (
    <Sheet open={sheet} onClose={() => setSheet(false)} title="Чат">
      <Confirm open={asked} title="Удалить?" onConfirm={() => {}} onCancel={() => setAsked(false)} />
    </Sheet>
  )
}

test("a question lies above the sheet it opens with, and Escape closes it alone", async () => {
  await render(<DeleteChat />)
  // The point lies 20 px right of and 10 px below the button's corner. Getting the button itself
  // back proves that the sheet doesn't cover the question.
  const { left, top } = button("Отмена").element().getBoundingClientRect()
  expect(document.elementFromPoint(left + 20, top + 10)).toBe(button("Отмена").element())
  await userEvent.keyboard("{Escape}")
  await expect.element(page.getByText("Удалить?")).not.toBeInTheDocument()
  await expect.element(page.getByText("Чат")).toBeVisible()
})

test("toasts go each in their time, run their action once, and show above a live broadcast", async () => {
  toast("Снаружи никого")
  await render(
    <ToastProvider>
      <TakeToast />
      <div className="live-screen" style={{ position: "fixed", inset: 0, background: "black" }} />
    </ToastProvider>,
  )
  const onTap = vi.fn()
  // It goes when the test says so.
  vi.useFakeTimers({ toFake: ["setTimeout"] })
  // The clock is moved by 500 ms and then by 100, which ends the short toast at exactly 600. The
  // long one still has 9.4 seconds left, so it is the tap that takes it away.
  toast("Коротко", "ok", 600)
  toast("Открыть чат", "info", 10_000, onTap)
  await expect.element(page.getByText("Коротко")).toBeVisible()
  const tappable = button("Открыть чат")
  vi.advanceTimersByTime(500)
  const { left, top } = tappable.element().getBoundingClientRect()
  expect(document.elementFromPoint(left + 20, top + 10)).toBe(tappable.element())
  const plain = page.getByText("Коротко").element().getBoundingClientRect()
  // A toast without an action lets presses through to what lies below it; the one with an action,
  // checked above, takes them.
  expect(document.elementFromPoint(plain.left + 20, plain.top + 10)).toHaveClass("live-screen")
  vi.advanceTimersByTime(100)
  vi.useRealTimers()
  await expect.element(page.getByText("Коротко")).not.toBeInTheDocument()
  await tappable.click()
  expect(onTap).toHaveBeenCalledOnce()
  await expect.element(tappable).not.toBeInTheDocument()
})

test("a double click that asks a question doesn't answer it", async () => {
  let answers = 0
  const ask = async () => {
    if (await askConfirm("Точно?")) answers++
  }
  await render(
    <ToastProvider>
      <button type="button" style={{ position: "fixed", inset: 0 }} onClick={() => void ask()}>
        Удалить
      </button>
    </ToastProvider>,
  )
  // This first question only serves to measure where the confirming button will stand. It is
  // cancelled, so it adds nothing to `answers`.
  void ask()
  await expect.element(button("Готово")).toBeVisible()
  const { x, y } = button("Готово").element().getBoundingClientRect()
  await button("Отмена").click()
  // The page's button fills the window, so a position in it is also one in the window. The first
  // click opens the question, and the second falls where the confirming button now is; it must not
  // count as a yes.
  await button("Удалить").dblClick({ position: { x: x + 5, y: y + 5 } })
  await expect.element(button("Готово")).toBeVisible()
  await button("Готово").click()
  await expect.poll(() => answers).toBe(1)
})
