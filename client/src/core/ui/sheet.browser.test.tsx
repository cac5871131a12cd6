import { useState } from "react"
import { afterEach, expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { fingers } from "../../../../tests/fakes/fingers.ts"
import { sleep } from "../base/async.ts"
import { Sheet } from "./kit.ts"
import { LEVELS, OVERLAY_SELECTORS, whenScreenFree } from "./overlays.ts"

const sheet = () => document.querySelector<HTMLElement>(".sheet")
const offset = () => Number(/translateY\((\d+)px\)/.exec(sheet()!.style.transform)?.[1] ?? 0)

afterEach(() => document.body.classList.remove("vm-locked"))

function Example({ onPress = () => {} }: { onPress?: () => void }) {
  const [open, setOpen] = useState(true)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Открыть
      </button>
      <Sheet open={open} onClose={() => setOpen(false)} title="Лист">
        <input aria-label="Имя" />
        <button type="button" onClick={onPress}>
          Строка
        </button>
        <div style={{ display: "flex", flexDirection: "column-reverse", height: 40, overflow: "auto" }}>
          <div style={{ flex: "none", height: 80 }}>Разговор</div>
        </div>
        <div style={{ height: 2000 }}>Длинный текст</div>
      </Sheet>
    </>
  )
}

test.each([
  { travel: 9, at: 0, open: true },
  { travel: 30, at: 20, open: true },
  { travel: 82, at: 72, open: true },
  { travel: 83, at: 73, open: false },
])("pulled $travel px, the sheet lies $at px lower; open after: $open", async ({ travel, at, open }) => {
  const screen = await render(<Example />)
  const hand = fingers(screen.getByText("Лист").element())
  hand.down(0)
  hand.move(travel)
  await expect.poll(() => offset()).toBe(at)
  hand.up(travel)
  await expect.poll(() => sheet() !== null).toBe(open)
})

test("a pull presses nothing and can be taken back; scrolled text, chats and inputs never pull", async () => {
  const onPress = vi.fn()
  const screen = await render(<Example onPress={onPress} />)
  const row = screen.getByText("Строка").element() as HTMLElement
  const hand = fingers(row)
  hand.down(0)
  hand.move(100)
  hand.move(-20)
  await expect.poll(() => offset()).toBe(0)
  hand.up(-20)
  row.click()
  expect(onPress).not.toHaveBeenCalled()
  row.click()
  expect(onPress).toHaveBeenCalledOnce()

  const pull = (element: Element) => {
    const hand = fingers(element)
    hand.down(0)
    hand.move(200)
    hand.up(200)
  }
  pull(screen.getByLabelText("Имя").element())
  pull(screen.getByText("Разговор").element())
  document.querySelector(".sheet-body")!.scrollTop = 50
  pull(screen.getByText("Длинный текст").element())
  await sleep(30)
  expect(sheet()).not.toBeNull()
})

function Two() {
  const [first, setFirst] = useState(false)
  const [second, setSecond] = useState(false)
  const next = () => {
    setFirst(false)
    setSecond(true)
  }
  return (
    <>
      <button type="button" onClick={() => setFirst(true)}>
        Меню
      </button>
      <Sheet open={first} onClose={() => setFirst(false)} title="Первый">
        <button type="button" onClick={next}>
          Дальше
        </button>
      </Sheet>
      <Sheet open={second} onClose={() => setSecond(false)} title="Второй">
        <input aria-label="Поле" />
      </Sheet>
    </>
  )
}

test("the focus stays in the topmost sheet and returns where it was", async () => {
  const screen = await render(<Two />)
  const menu = screen.getByText("Меню")
  await menu.click()
  for (const name of ["Дальше", "Закрыть", "Дальше"]) {
    await userEvent.keyboard("{Tab}")
    await expect.element(screen.getByRole("button", { name })).toHaveFocus()
  }
  // A focused button that goes disabled leaves the focus to the page.
  const next = screen.getByRole("button", { name: "Дальше" })
  const button = next.element() as HTMLButtonElement
  button.disabled = true
  await expect.poll(() => document.body).toHaveFocus()
  button.disabled = false
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}")
  await expect.element(next).toHaveFocus()
  await userEvent.keyboard("{Enter}")
  const second = screen.getByRole("dialog", { name: "Второй" })
  await expect.poll(() => second.element().contains(document.activeElement)).toBe(true)
  await userEvent.keyboard("{Escape}")
  await expect.element(menu).toHaveFocus()
})

test("every overlay lies at its level, and a sheet above the one that fills the window", async () => {
  const levels = [40, LEVELS.viewer, 85, 85, 65, 80, 900, 50, 94, 93, 35]
  for (const [index, selector] of OVERLAY_SELECTORS.entries()) {
    const screen = await render(<div className={selector.slice(1)} style={{ position: "fixed", inset: 0 }} />)
    const overlay = document.querySelector(selector)!
    expect(getComputedStyle(overlay).zIndex, selector).toBe(String(levels[index]))
    await screen.rerender(
      <>
        <div className={selector.slice(1)} style={{ position: "fixed", inset: 0 }} />
        <Sheet open title="Выше" />
      </>,
    )
    const backdrop = sheet()!.parentElement!
    expect(Number(getComputedStyle(backdrop).zIndex)).toBe(Math.max(40, levels[index]!))
    expect(document.elementFromPoint(innerWidth / 2, 5)).toBe(backdrop)
    await screen.unmount()
  }
  await render(<Sheet open className="over-call" />)
  expect(getComputedStyle(sheet()!.parentElement!).zIndex).toBe("95")
})

test("what waits for a free screen runs when the last overlay is gone; a lock only takes them out", async () => {
  const [run, cancelled] = [vi.fn(), vi.fn()]
  const screen = await render(<Sheet open title="Лист" />)
  whenScreenFree(run, 20)
  whenScreenFree(cancelled, 20)()
  document.body.classList.add("vm-locked")
  await expect.poll(sheet).toBeNull()
  await sleep(60)
  document.body.classList.remove("vm-locked")
  await expect.poll(() => sheet()?.checkVisibility()).toBe(true)
  expect(run).not.toHaveBeenCalled()
  await screen.unmount()
  await expect.poll(() => run).toHaveBeenCalledOnce()
  whenScreenFree(run)
  expect(run).toHaveBeenCalledTimes(2)
  expect(cancelled).not.toHaveBeenCalled()
})

test("what a double click has opened stays open", async () => {
  const screen = await render(<Example />)
  await userEvent.keyboard("{Escape}")
  await expect.poll(sheet).toBeNull()
  await screen.getByText("Открыть").dblClick()
  expect(sheet()).not.toBeNull()
})
