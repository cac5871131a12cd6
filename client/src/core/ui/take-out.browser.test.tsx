import { afterEach, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import clip from "../../../../tests/fakes/clip.mp4"
import { Layer } from "./layer.tsx"

afterEach(() => document.body.classList.remove("vm-locked"))

test("behind the lock nothing is left in the page, nothing is heard, previews move on, and the place is kept", async () => {
  const { container } = await render(
    <Layer>
      <video src={clip} muted loop />
      <video src={clip} muted loop />
      <div data-testid="page" style={{ height: 100, overflow: "auto" }}>
        <div style={{ height: 900 }} />
      </div>
    </Layer>,
  )
  const read = page.getByTestId("page").element()
  read.scrollTop = 300
  const below = read.cloneNode(true) as HTMLElement
  read.after(below)
  below.scrollTop = 200
  below.style.display = "none"
  const [preview, film] = [...document.querySelectorAll("video")] as [HTMLVideoElement, HTMLVideoElement]
  expect(container.contains(preview)).toBe(false)
  // Without a press, browsers play nothing aloud.
  await userEvent.click(document.body)
  film.muted = false
  await preview.play()
  await film.play()
  expect([preview.paused, film.paused]).toEqual([false, false])

  document.body.classList.add("vm-locked")
  await expect.poll(() => document.querySelectorAll("video").length).toBe(0)
  const at = preview.currentTime
  await expect.poll(() => preview.currentTime).not.toBe(at)
  expect([preview.paused, film.paused]).toEqual([false, true])
  await film.play().catch(() => {})
  await expect.poll(() => film.paused).toBe(true)

  document.body.classList.remove("vm-locked")
  await expect.poll(() => preview.isConnected).toBe(true)
  expect(preview.paused).toBe(false)
  below.style.display = ""
  expect([read.scrollTop, below.scrollTop]).toEqual([300, 200])
})
