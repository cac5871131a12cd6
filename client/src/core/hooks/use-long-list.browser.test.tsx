import { expect, test } from "vitest"
import { render } from "vitest-browser-react"
import { useLongList } from "./use-long-list.tsx"

const ITEMS = Array.from({ length: 120 }, (_, n) => n)

function List({ fromEnd, ...style }: { fromEnd?: boolean; flexDirection: "column" | "row" | "column-reverse" }) {
  const [rows, more] = useLongList(ITEMS, fromEnd)
  return (
    <div role="log" style={{ display: "flex", width: 200, height: 200, overflow: "auto", ...style }}>
      <div style={{ display: "flex", flex: "none", flexDirection: fromEnd ? "column" : style.flexDirection }}>
        {fromEnd && more}
        {rows.map((n) => (
          <div key={n} style={{ flex: "none", width: 100, height: 100 }}>
            {n}
          </div>
        ))}
        {!fromEnd && more}
      </div>
    </div>
  )
}

test.each([
  { flexDirection: "column", to: [0, 1e6], end: 119 },
  { flexDirection: "row", to: [1e6, 0], end: 119 },
  { flexDirection: "column-reverse", fromEnd: true, to: [0, -1e6], end: 0 },
] as const)("$flexDirection: fifty rows, and more as far as one scrolls", async ({ to, end, ...list }) => {
  const screen = await render(<List {...list} />)
  const box = screen.getByRole("log").element()
  const rows = () => box.firstElementChild!.querySelectorAll("div").length
  expect(rows()).toBe(50)
  await expect
    .poll(() => {
      box.scrollTo(to[0], to[1])
      return rows()
    })
    .toBe(ITEMS.length)
  expect(screen.getByText(String(end), { exact: true }).element()).toBeVisible()
})
