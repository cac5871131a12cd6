/*
 * Checks real browser layout while a talk grows: neither the field being written in nor an older
 * message being read may shift. The same Deal is rerendered with an ever longer `said`, and each
 * stage starts from the scroll positions and focus that the one before it left, so their order
 * matters.
 */
import { expect, test } from "vitest"
import { render } from "vitest-browser-react"
import "@/core/ui/base.css"
import { TalkList } from "./talk.tsx"

const ME = 1

/** `said`: who has said something, the oldest first. */
function Deal({ said }: { said: number[] }) {
  return (
    <div data-testid="page" style={{ height: 400, overflow: "auto" }}>
      <div style={{ height: 500 }}>Условия</div>
      <section>
        <TalkList
          messages={said.map((who, id) => ({ who, id }))}
          isOwn={({ who }) => who === ME}
          draw={({ id }) => (
            <div key={id} style={{ flex: "none", height: 50 }}>
              {`№ ${id}`}
            </div>
          )}
        />
        <input style={{ height: 40 }} />
      </section>
    </div>
  )
}

test("a growing talk moves neither the field of whoever writes nor what somebody reads", async () => {
  let said = [2]
  const screen = await render(<Deal said={said} />)
  const page = screen.getByTestId("page").element()
  const field = screen.getByRole("textbox").element() as HTMLInputElement
  const topOf = (element: Element) => Math.round(element.getBoundingClientRect().top)
  const message = (id: number) => screen.getByText(`№ ${id}`, { exact: true }).element()
  // ResizeObserver reports after the frame's animation callbacks, so a timeout set inside one ends
  // when the list has already corrected the scrolling.
  const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
  const say = async (who: number) => {
    said = [...said, who]
    await screen.rerender(<Deal said={said} />)
    await frame()
  }

  // More than there is to scroll: about 590 px of content in a page of 400 stops near 190, with
  // the field in sight.
  page.scrollTop = 500
  field.focus()
  const place = topOf(field)
  for (const who of [2, ME, 2]) await say(who)
  expect(topOf(field)).toBe(place)
  // They have gone to read the terms, and then older messages.
  page.scrollTop = 0
  await say(2)
  expect(page.scrollTop).toBe(0)
  while (said.length < 60) await say(2)
  const list = message(59).closest("section")!.firstElementChild!
  // Zero is the newest message and older ones lie at negative offsets: 1000 px up is 20 messages
  // of 50 px.
  list.scrollTop = -1000
  await frame()
  const read = topOf(message(35))
  await say(2)
  expect(topOf(message(35))).toBe(read)
  await say(ME)
  expect(list.scrollTop).toBe(0)
})
