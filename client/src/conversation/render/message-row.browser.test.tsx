/*
 * Renders single message rows in a real browser and checks how they answer to touch and mouse, and
 * what their markup holds for each kind of message. `show` does the rendering and returns
 * functions that look the row and bubble up afresh, so they stay right after a redraw. The gesture
 * tests are long sequences: the spies in `actions` keep counting through a test, so a step moved
 * or added shifts the numbers expected after it.
 */
import { beforeEach, expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { render } from "vitest-browser-react"
import { sleep } from "@/core/base/async.ts"
import "@/core/ui/kit.ts"
import { fingers } from "../../../../tests/fakes/fingers.ts"
import { chatMessage } from "../../../../tests/harness/chat-message.ts"
import type { ChatMessage } from "../shared/message.ts"
import { MessageRow } from "./message-row.tsx"
import type { MessageRowProps } from "./row-props.ts"

/**
 * The spread is shallow: a `payload` in `more` replaces the default one whole. The default text
 * ends in a link because the tests need one inside the bubble.
 */
const message = (more: Partial<ChatMessage> = {}) =>
  chatMessage({ payload: { t: "text", text: "Привет, это длинное сообщение https://a.ru" }, ...more })

const actions = {
  onLongPress: vi.fn(),
  onSelect: vi.fn(),
  onSwipeReply: vi.fn(),
  onDoubleTap: vi.fn(),
  onReact: vi.fn(),
  onRetry: vi.fn(),
  onRemove: vi.fn(),
}
// The spies are shared by all tests, so without this the second test's "called once" would also
// count the calls of the first.
beforeEach(() => vi.clearAllMocks())

type Given = Partial<Omit<MessageRowProps, "msg">>
/**
 * Props given to `change` are laid over `more`, not over those of the previous change: whatever an
 * earlier change switched on is off again unless it is repeated.
 */
const show = async (msg: ChatMessage, more: Given = {}) => {
  const row = (props: Given) => (
    <MessageRow msg={msg} mine={false} actions={actions} myId={1} chatKey={null} {...more} {...props} />
  )
  const screen = await render(row({}))
  const line = () => screen.container.querySelector<HTMLElement>("[id^=msg-]")!
  return {
    line,
    bubble: () => line().querySelector<HTMLElement>(":scope > div")!,
    change: (props: Given) => screen.rerender(row(props)),
  }
}

test("a held message opens its menu, one pulled aside is answered", async () => {
  const vibrate = vi.spyOn(navigator, "vibrate").mockReturnValue(true)
  const msg = message()
  const { bubble, change } = await show(msg)
  // `move` runs along the list, since `fingers` takes y before x. The two calls below bracket the
  // tolerance: 11 px off cancels the hold, 9 px still counts as holding still.
  const hold = async (move = 0) => {
    const hand = fingers(bubble())
    hand.down(0)
    hand.move(move)
    await sleep(480)
    hand.up(move)
  }
  await hold(11)
  expect(actions.onLongPress).not.toHaveBeenCalled()
  await hold(9)
  expect(actions.onLongPress).toHaveBeenCalledExactlyOnceWith(msg, expect.any(PointerEvent), bubble())

  // The first step is 9 px sideways, just over the 8 px slop of the swipe, so that the drag is
  // taken up before the full distance comes. The transform has to be read before the finger lifts,
  // because the end of a drag clears it.
  const swipe = (x: number, y = 0) => {
    const hand = fingers(bubble())
    hand.down(0)
    hand.move(y, Math.sign(x) * 9)
    hand.move(y, x)
    const moved = bubble().style.transform
    hand.up(y, x)
    return moved
  }
  // An answer takes 64 px. Thus -60 moves the bubble but does nothing more, while -70 answers; 300
  // answers too, with the bubble held at 1.4 × 64 = 89.6 px. A finger that goes 200 px down as
  // well never moves the bubble at all.
  expect(swipe(-60)).toBe("translateX(-60px)")
  expect(swipe(200, 200)).toBe("")
  expect(actions.onSwipeReply).not.toHaveBeenCalled()
  expect(vibrate).not.toHaveBeenCalled()
  expect(swipe(-70)).toBe("translateX(-70px)")
  expect(swipe(300)).toBe("translateX(89.6px)")
  expect(actions.onSwipeReply.mock.calls).toEqual([[msg], [msg]])
  expect(vibrate).toHaveBeenCalledTimes(2)
  expect(bubble().style.transform).toBe("")

  // The first finger is 70 px aside, far enough to answer, when a second one lands. Letting go
  // must then send nothing, so the count below is still two.
  const [first, second] = [fingers(bubble()), fingers(bubble(), "touch", false)]
  first.down(0)
  first.move(0, 70)
  second.down(0)
  first.up(0, 70)
  await change({ selecting: true })
  expect(swipe(70)).toBe("")
  expect(actions.onSwipeReply).toHaveBeenCalledTimes(2)
  // One selection comes from the hold, the other from the click that bubbles from the link up to
  // the row.
  await hold()
  await page.getByRole("link").click({ force: true })
  expect(actions.onSelect.mock.calls).toEqual([[msg], [msg]])

  // `selecting` is off again here, so it is `textPick` alone that keeps this hold from opening the
  // menu: the count stays at the one from the start.
  await change({ textPick: true })
  await hold()
  expect(actions.onLongPress).toHaveBeenCalledOnce()
  // Clearing mocks between tests only forgets calls; the real `vibrate` has to be put back by
  // hand.
  vibrate.mockRestore()
})

test("the mouse opens the menu and loves a message, but not through a link; what is on its way can't be pulled", async () => {
  const { bubble } = await show(message())
  await page.getByText("Привет").dblClick({ position: { x: 5, y: 5 } })
  expect(actions.onDoubleTap).toHaveBeenCalledOnce()
  // The event bubbles up to the bubble's handler, which leaves out double clicks that began in a
  // link, so the count stays at one.
  bubble()
    .querySelector("a")!
    .dispatchEvent(new MouseEvent("dblclick", { bubbles: true }))
  expect(actions.onDoubleTap).toHaveBeenCalledOnce()
  await page.getByText("Привет").click({ button: "right" })
  expect(actions.onLongPress).toHaveBeenCalledOnce()

  // A message with a temporary id can't be answered yet, so the same 70 px pull isn't even tracked
  // and `data-swipe` is never set.
  const waiting = await show(message({ id: "tmp-1", pending: true }), { mine: true })
  const hand = fingers(waiting.bubble())
  hand.down(0)
  hand.move(0, 70)
  hand.up(0, 70)
  expect(waiting.line().dataset.swipe).toBeUndefined()
  expect(actions.onSwipeReply).not.toHaveBeenCalled()
})

const part = (id: number, more: Partial<ChatMessage> = {}) =>
  message({ id, payload: { t: "image", name: "", mime: "", text: "" }, ...more })
const post = { isChannel: true, mine: true }

// Each case gives a name, the message, the props, the pieces its markup must contain and those it
// must not. Views are cut, not rounded: 1599 reads 1.5K and 15 999 reads 15K. A price of 2 500 000
// reads 2,5.
test.each<[string, ChatMessage, Given, string[], string[]]>([
  ["sent", message(), { mine: true }, ["Отправлено"], []],
  ["delivered", message(), { mine: true, delivered: true }, ["Доставлено"], []],
  ["seen by its sender alone", message({ reads: [{ user_id: 2, read_at: "" }] }), { mine: true }, ["Отправлено"], []],
  ["read", message({ reads: [{ user_id: 3, read_at: "" }] }), { mine: true }, ["Прочитано"], []],
  [
    "failed without a connection",
    message({ failed: "Нет соединения", netFail: true }),
    { mine: true },
    ["Нет связи — отправится само, когда она появится · Нет соединения", "Повторить", "Удалить"],
    [],
  ],
  [
    "failed in one part",
    { ...part(1), albumItems: [part(1), part(2, { failed: "Не отправлено" })] },
    { mine: true },
    [">Не отправлено<", "Повторить"],
    [],
  ],
  [
    "posted",
    message({ failed: "Нет", views: 1599, meta: { author: "Анна К.", access: { price: 2_500_000 } } }),
    { ...post, isAdmin: true },
    ["1.5K", "Анна К.", "Платный · 2,5 USDT VLM"],
    ["Отправлено", "Не отправлено", "Повторить"],
  ],
  ["not posted yet", message({ id: "tmp-1", failed: "Нет", netFail: true }), post, ["Повторить", "Удалить"], []],
  ["posted and seen by many", message({ views: 15_999 }), post, ["15K"], []],
  ["of the system", message({ type: "system", payload: { t: "system", text: "Вошла" } }), {}, ["Вошла"], ["13:00"]],
  [
    "with buttons of a bot",
    message({
      meta: {
        buttons: [
          { label: "А", url: "javascript:alert(1)" },
          { label: "Б", url: "ton://x" },
          { label: "В", value: "в" },
        ],
      },
    }),
    {},
    ['disabled="" title="Небезопасная ссылка">А', 'target="_system"'],
    [">В<", "javascript"],
  ],
  ["translated", message(), { translation: { text: "Да", from: "fr" } }, ["Перевод с французского", "Скрыть"], []],
])("a message %s", async (_, msg, props, shown, missing) => {
  // Matching the markup instead of the visible text lets a case check attributes such as `title`
  // and `target`, and a `>` or `<` in a piece ties it to the edge of an element.
  const html = (await show(msg, props)).line().outerHTML.replaceAll("<!-- -->", "")
  for (const text of shown) expect(html).toContain(text)
  for (const text of missing) expect(html).not.toContain(text)
})

test.each([
  ["привет @Anna_K!", true],
  ["(@anna_k)", true],
  ["x@anna_k", false],
  ["@anna_kov", false],
])("%j mentions the reader: %s", async (text, isMentioned) => {
  // The name is given in lower case, so the first text also proves that case doesn't matter.
  const { bubble } = await show(message({ payload: { t: "text", text } }), { isGroup: true, myUsername: "anna_k" })
  expect(bubble().className.includes("mentioned")).toBe(isMentioned)
})
