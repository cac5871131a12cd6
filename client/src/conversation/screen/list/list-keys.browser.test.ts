import { expect, test } from "vitest"
import { userEvent } from "vitest/browser"
import { onListKey } from "./list-keys.ts"

test("the keyboard reaches every message and its menu", async () => {
  const box = document.createElement("div")
  box.tabIndex = 0
  box.innerHTML = [1, 2, 3].map((id) => `<div id="msg-${id}"><p tabindex="-1">${id}</p></div>`).join("")
  document.body.append(box)
  const opened: unknown[] = []
  box.addEventListener("keydown", (event) => onListKey(event as never))
  box.addEventListener("contextmenu", ({ target }) => opened.push((target as Element).textContent))
  await userEvent.tab()
  await userEvent.keyboard("{ArrowUp}{Enter}{ArrowUp}{ArrowUp}{ArrowUp}{Enter}{ArrowDown}{Enter}")
  expect(opened).toEqual(["3", "1", "2"])
  box.remove()
})
