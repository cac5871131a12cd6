/*
 * Checks which open layer a way back closes, and what that does to the browser's history. Each
 * test layer registers with `useDismiss` and writes its name to the shared `closed` list when it
 * is dismissed; `takeClosed` empties that list, so each check sees only what came since the last.
 * History moves finish later than the call that starts them, which is why the tests wait for
 * `popstate` or a short pause between steps.
 */
import { useState } from "react"
import { afterEach, expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { sleep } from "../base/async.ts"
import { Sheet } from "./kit.ts"
import { LEVELS } from "./overlays.ts"
import { useDismiss } from "./use-dismiss.ts"
import { OverLock } from "./use-locked.ts"

const closed: string[] = []

/**
 * Its button opens and closes it without touching `closed`, so the list tells dismissals only.
 * With `stays` it notes the request but remains open.
 */
function Layer({ name, level = 40, stays = false }: { name: string; level?: number; stays?: boolean }) {
  const [open, setOpen] = useState(true)
  useDismiss(
    level,
    () => {
      closed.push(name)
      if (!stays) setOpen(false)
    },
    open,
  )
  return <button type="button" onClick={() => setOpen(!open)}>{`${name} ${open}`}</button>
}

const nextStep = () => new Promise((resolve) => window.addEventListener("popstate", resolve, { once: true }))

/** The way back as the browser's button goes it, and time for the page to follow. */
async function pressBack() {
  // The listener has to be there before the step back begins, or its `popstate` could be missed.
  const gone = nextStep()
  history.back()
  await gone
  await settled()
}
const settled = () => sleep(100)
const takeClosed = () => closed.splice(0)

// The lock's class sits on the body, outside what a test renders, and would reach the next test if
// one failed halfway.
afterEach(async () => {
  document.body.classList.remove("vm-locked")
  await settled()
})

test("Escape, back and the phone's back take the topmost one each, by level, then by age", async () => {
  await render(
    <>
      <Layer name="call" level={LEVELS.call} />
      <Layer name="first" />
      <Layer name="second" />
      <Layer name="chat" level={LEVELS.screen} />
    </>,
  )
  // The expected order is call, second, first, chat. Level goes before age: the call was mounted
  // first yet closes first, and the chat was mounted last yet closes last. Between the two at
  // level 40 the later one goes first.
  await settled()
  await userEvent.keyboard("{Escape}")
  expect(takeClosed()).toEqual(["call"])
  await pressBack()
  expect(takeClosed()).toEqual(["second"])
  const phoneBack = new CustomEvent("app:back", { cancelable: true })
  window.dispatchEvent(phoneBack)
  // Preventing the default is how the page tells the sender that a layer took the press; with
  // nothing left open, the event below comes back untouched.
  expect(phoneBack.defaultPrevented).toBe(true)
  await settled()
  await pressBack()
  expect(takeClosed()).toEqual(["first", "chat"])
  const unheard = new CustomEvent("app:back", { cancelable: true })
  window.dispatchEvent(unheard)
  expect(unheard.defaultPrevented).toBe(false)
})

test("nothing of the hidden app closes while the app is locked, and it closes after; what stays above does", async () => {
  await render(
    <>
      <OverLock value>
        <Layer name="call's menu" />
      </OverLock>
      <Layer name="sheet" />
    </>,
  )
  await settled()
  document.body.classList.add("vm-locked")
  await userEvent.keyboard("{Escape}")
  await pressBack()
  // Two ways back were tried under the lock but only one name is noted: Escape took the menu
  // within `OverLock`, and the step back left the sheet open.
  expect(takeClosed()).toEqual(["call's menu"])
  document.body.classList.remove("vm-locked")
  await pressBack()
  expect(takeClosed()).toEqual(["sheet"])
})

test("closed by a button, a layer takes its history entry back and leaves the page's own alone", async () => {
  history.pushState({ own: 1 }, "")
  const screen = await render(<Layer name="sheet" />)
  // The guard entry copies the page's own state and adds its mark, so code that reads that state
  // still finds it.
  await expect.poll(() => history.state).toEqual({ own: 1, vmGuard: true })
  await screen.getByRole("button").click()
  await expect.poll(() => history.state).toEqual({ own: 1 })
  await settled()

  // Opened again before the browser has carried out the way back.
  await screen.getByRole("button").click()
  await settled()
  const gone = nextStep()
  const { go } = history
  // The wrapped `go` does the real step and reports that it was called. That lets the test reopen
  // the layer in the gap between the call and its `popstate`, when the guard entry is about to be
  // lost.
  const begun = new Promise<void>((resolve) => {
    vi.spyOn(history, "go").mockImplementationOnce((by) => {
      go.call(history, by)
      resolve()
    })
  })
  screen
    .getByRole("button")
    .element()
    .dispatchEvent(new MouseEvent("click", { bubbles: true }))
  await begun
  screen
    .getByRole("button")
    .element()
    .dispatchEvent(new MouseEvent("click", { bubbles: true }))
  // After the late step lands, the reopened layer must be guarded again; the checks below see the
  // mark return and one press of back close it.
  await gone
  await settled()
  await expect.poll(() => history.state).toEqual({ own: 1, vmGuard: true })
  await pressBack()
  expect(takeClosed()).toEqual(["sheet"])
  expect(history.state).toEqual({ own: 1 })
})

test("a layer that refuses to close stays guarded; a link within the page closes nothing", async () => {
  const screen = await render(<Layer name="busy" stays />)
  await settled()
  await pressBack()
  // The second press reaches the layer only if the refused first one has put a guard back.
  await pressBack()
  expect(takeClosed()).toEqual(["busy", "busy"])
  location.hash = "place"
  await settled()
  expect(takeClosed()).toEqual([])
  // Closing the layer now must not step back blindly: the link's entry lies on top of the guard,
  // and a step would undo `#place`.
  await screen.getByRole("button").click()
  await settled()
  expect(location.hash).toBe("#place")
})

test("a sheet that can't be closed keeps what lies below it open", async () => {
  const onClose = vi.fn()
  await render(
    <>
      <Sheet open onClose={onClose} title="Ниже" />
      <Sheet open title="Выше" />
    </>,
  )
  await settled()
  await userEvent.keyboard("{Escape}")
  await pressBack()
  expect(onClose).not.toHaveBeenCalled()
})

// Last, because the second copy of the module stays.
test("loaded again with a sheet open, the page is left by one press of back", async () => {
  await settled()
  // Builds the history that a reload with an open sheet leaves: an earlier entry, the page's own
  // and the guard. One press must pass over both of the last two.
  history.pushState({ before: 1 }, "")
  history.pushState({ own: 1 }, "")
  history.pushState({ own: 1, vmGuard: true }, "")
  // The query makes the browser load the module as a separate copy, so its top-level code runs
  // again as it does after a reload.
  const reloaded = "./use-dismiss.ts?reloaded"
  await import(/* @vite-ignore */ reloaded)
  await pressBack()
  expect(history.state).toEqual({ before: 1 })
})
