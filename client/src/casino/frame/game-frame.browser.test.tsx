/*
 * Runs `GameFrame` in a browser with `fetch` replaced, and checks what it asks of the service and
 * when it tells the player something. A test first sets `launched` or `closing` if it needs
 * another answer, then calls `open()`, and speaks as the game through `say()`. Each request is
 * noted in `asked`, which `beforeEach` empties along with restoring the usual answers. What
 * matters throughout is the order: leaving, the answer to the launch and the answer to the close
 * can come in different sequences.
 */
import type { CasinoGame } from "@contract/casino.ts"
import { beforeEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { listen } from "@/core/base/window-events.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { AppContext } from "@/core/session/use-app.ts"
import { ToastProvider } from "@/core/ui/kit.ts"
import { GameFrame } from "./game-frame.tsx"

const game: CasinoGame = { id: "dragon", title: "Дракон" }
/**
 * The least that a store must offer here: `on` accepts a subscription and gives back a function to
 * end it.
 */
const app = { getState: () => ({ on: () => () => {} }) } as unknown as AppStore
const button = (name: string) => page.getByRole("button", { name })

/** What the service is asked to do, and what it answers; without an answer it waits. */
const asked: string[] = []
/**
 * Has to be replaced before `open()`, because the launch is requested as soon as the frame is
 * mounted.
 */
let launched: Promise<Response>
/**
 * A function, so that each close gets a fresh response; the body of one can be read only once.
 */
let closing: () => Response
beforeEach(() => {
  asked.length = 0
  launched = Promise.resolve(Response.json({ session_id: 7, launch_url: "data:text/html,game" }))
  closing = () => Response.json({ ok: true })
  vi.spyOn(window, "fetch").mockImplementation(async (address, request) => {
    const { pathname } = new URL(String(address), location.href)
    // Notes the last part of the path and the body, such as `close {"session_id":7}`; the trim
    // removes the space when there is no body.
    asked.push(`${pathname.split("/").at(-1)} ${request?.body ?? ""}`.trim())
    return pathname.endsWith("launch") ? launched : closing()
  })
})
const CLOSED = 'close {"session_id":7}'

/**
 * `left` stands for the parent's `onClose`. It doesn't unmount anything, so the frame stays and
 * can be left again.
 */
async function open() {
  const left = vi.fn()
  const { unmount } = await render(
    <AppContext value={app}>
      <ToastProvider>
        <GameFrame game={game} onClose={left} />
      </ToastProvider>
    </AppContext>,
  )
  return { left, unmount }
}

/** As the game's own page says it, or somebody else. */
async function say(data: object, source?: Window) {
  // The iframe exists only after the launch was answered, so this wait has to come before the
  // frame is looked up.
  await expect.element(page.getByTitle("Дракон", { exact: true })).toBeInTheDocument()
  const frame = document.querySelector("iframe")!
  // The component compares the sender with the iframe's window, so the event must name it. Passing
  // another window plays a stranger.
  window.dispatchEvent(new MessageEvent("message", { data, source: source ?? frame.contentWindow }))
}

test("however often it is left, a game is closed once, and its win told when it is paid", async () => {
  let answer = (_: Response) => {}
  closing = () => new Promise<Response>((done) => (answer = done)) as unknown as Response
  const { left } = await open()
  // A stranger's exit must be ignored. If it counted, the game would be over before the win is
  // announced, and the text expected below would never come.
  await say({ type: "vellomirk:exit" }, window)
  await say({ type: "vellomirk:pending", winMinor: 345, decimals: 2 })
  await say({ type: "vellomirk:exit" })
  await say({ type: "vellomirk:exit" })
  // The third way out after two messages; only the first may have an effect.
  await button("Выйти из игры").click()
  expect(left).toHaveBeenCalledTimes(1)
  expect(asked.filter((request) => request.startsWith("close"))).toEqual([CLOSED])
  const told = page.getByText("Раунд досчитан: выигрыш 3,45 USDT VLM уже на балансе")
  // The close is still unanswered here, so the win may not be told yet.
  expect(told.query()).toBeNull()
  answer(Response.json({ ok: true }))
  await expect.element(told).toBeVisible()
})

test("a win that the provider didn't confirm is not told", async () => {
  closing = () => Response.json({ error: "Нет" }, { status: 403 })
  const { left } = await open()
  await say({ type: "vellomirk:pending", winMinor: 345, decimals: 2 })
  await button("Выйти из игры").click()
  // The promise given to `onClose` ends only after the decision about the message, so the absence
  // checked next isn't just a matter of being early.
  await left.mock.calls[0]![0]
  expect(page.getByText("Раунд досчитан").query()).toBeNull()
})

test("a launch that is answered after the game was left is closed too", async () => {
  let answer = (_: Response) => {}
  launched = new Promise((done) => (answer = done))
  const { left, unmount } = await open()
  await button("Выйти из игры").click()
  // One call of `onClose` and one request, the launch: without a session id there is nothing to
  // close yet.
  expect([left.mock.calls.length, asked.length]).toEqual([1, 1])
  await unmount()
  answer(Response.json({ session_id: 7, launch_url: "/x" }))
  // The frame is already gone by now, and the late answer still has to lead to a close.
  await expect.poll(() => asked).toContain(CLOSED)
})

test("a game that wants more money leads to the top-up", async () => {
  const needs: unknown[] = []
  const stop = listen("vm:need-vlm", (detail) => needs.push(detail.need))
  const { left } = await open()
  await say({ type: "vellomirk:topup", needMinor: 250 })
  // Stops listening before the check, so that a failed one doesn't leave the listener behind for
  // other tests.
  stop()
  // 250 hundredths arrive as 2.5.
  expect([left.mock.calls.length, needs]).toEqual([1, [2.5]])
})
