/*
 * Renders a real scrolling list of forty rows, reorders it and checks in the browser that the row
 * being read keeps its place on the screen.
 */
import { useRef } from "react"
import { expect, test } from "vitest"
import { render } from "vitest-browser-react"
import { useSteadyRows } from "./steady-rows.ts"

/**
 * Rows are 50 px high and the browser's own anchoring is off, so it is the hook alone that holds
 * them.
 */
function List({ ids }: { ids: number[] }) {
  const list = useRef<HTMLUListElement>(null)
  useSteadyRows(list, ids)
  return (
    <div className="screen-body" style={{ height: 300, overflow: "auto" }}>
      <ul ref={list} style={{ overflowAnchor: "none", margin: 0, padding: 0 }}>
        {ids.map((id) => (
          <li key={id} id={`row-${id}`} style={{ display: "block", height: 50 }}>
            {id}
          </li>
        ))}
      </ul>
    </div>
  )
}

test("rows stay where they are read when another one moves to the top", async () => {
  const ids = Array.from({ length: 40 }, (_, index) => index)
  const toTop = (...moved: number[]) => [...moved, ...ids.filter((id) => !moved.includes(id))]
  const screen = await render(<List ids={ids} />)
  const box = screen.container.querySelector(".screen-body")!
  const topOf = (id: number) => document.getElementById(`row-${id}`)!.getBoundingClientRect().top

  // At 510 px row 10 is the first in view. Moving 12 or 30 up pushes it one place down, which
  // takes 50 px more scroll; moving 10 or 2 needs none.
  for (const [moved, read] of [
    [12, 11],
    [30, 10],
    [10, 11],
    [2, 10],
  ] as const) {
    await screen.rerender(<List ids={ids} />)
    box.scrollTop = 510
    const before = topOf(read)
    await screen.rerender(<List ids={toTop(moved)} />)
    expect(topOf(read), `${moved} moved`).toBe(before)
  }

  // Row 12 keeps its index in the first order; without row 0 it rises by one, and the scroll must
  // drop 50 px.
  for (const changed of [toTop(11, 10), ids.slice(1)]) {
    await screen.rerender(<List ids={ids} />)
    box.scrollTop = 510
    const before = topOf(12)
    await screen.rerender(<List ids={changed} />)
    expect(topOf(12)).toBe(before)
  }

  await screen.rerender(<List ids={ids} />)
  box.scrollTop = 0
  await screen.rerender(<List ids={toTop(30)} />)
  expect(box.scrollTop).toBe(0)
})
