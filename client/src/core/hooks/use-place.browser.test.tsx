import { Activity, useRef, useState } from "react"
import { expect, test } from "vitest"
import { render } from "vitest-browser-react"
import { usePlace } from "./use-place.ts"

function Desk() {
  const [list, setList] = useState("sales")
  const [isOpen, setOpen] = useState(false)
  const inside = useRef<HTMLDivElement>(null)
  usePlace(inside, isOpen ? null : list)
  return (
    <div role="log" style={{ height: 200, overflow: "auto" }}>
      <Activity mode={isOpen ? "hidden" : "visible"}>
        <div ref={inside} style={{ height: 3000, paddingTop: 1000 }}>
          <button type="button" onClick={() => setOpen(true)}>
            Сделка
          </button>
        </div>
      </Activity>
      {isOpen && (
        <>
          <button type="button" onClick={() => setOpen(false)}>
            Назад
          </button>
          <button type="button" onClick={() => setList("purchases")}>
            Купить
          </button>
        </>
      )}
    </div>
  )
}

test("whoever comes back to a list stands where they left it, but not in another one", async () => {
  const screen = await render(<Desk />)
  const box = screen.getByRole("log").element()
  box.scrollTop = 950
  await screen.getByText("Сделка").click()
  expect(box.scrollTop).toBe(0)
  await screen.getByText("Назад").click()
  expect(box.scrollTop).toBe(950)
  await screen.getByText("Сделка").click()
  await screen.getByText("Купить").click()
  await screen.getByText("Назад").click()
  expect(box.scrollTop).toBe(0)
})
