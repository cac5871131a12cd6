/*
 * Measures the chat screen from outside: how soon a cached chat opens, how typing and scrolling
 * fare in a long one, what memory it takes, and how fast a message reaches the other side.
 * Playwright drives pages that are already signed in, while `probe` inside them counts frames and
 * takes times. The three measures share Anna's page, so they run one after another and begin by
 * loading "/" again. What they find goes back as figures with a goal.
 */
import type { Page } from "playwright"
import { type Figure, median, percentile } from "./figures.ts"
import type { Stage } from "./stage.ts"

export const MESSAGE = "[role=log] [id^=msg-]"
const MB = 1_000_000

/**
 * The tall child makes the bare list scroll like a chat. In a reversed column scrollTop starts at
 * 0 at the bottom and goes negative upwards; at 700 px a step, 700,000 px give about 999 frames.
 * Without `flex: none` the child would shrink to the box and nothing would scroll.
 */
const BARE_PAGE = `<textarea></textarea>
  <div role="log" style="display: flex; flex-direction: column-reverse; height: 700px; overflow: auto">
    <div style="flex: none; height: 700000px"></div>
  </div>`

/** A finger doesn't leave at once. */
const PRESS = { delay: 60 }

export const openChat = (page: Page, name: string) =>
  page
    .locator("section[aria-label='Список чатов'] li")
    .filter({ has: page.getByText(name, { exact: true }) })
    .click(PRESS)
export const closeChat = (page: Page) => page.getByRole("button", { name: "Назад" }).click()

export async function measureOpening({ anna: page, world }: Stage): Promise<Figure[]> {
  const frames: number[] = []
  // The first round fills the cache and its frames are dropped; the second gives one number for
  // each chat.
  for (const kept of [false, true]) {
    // In the second round only the disk still has the messages.
    await page.goto("/")
    for (const name of world.pageChats) {
      await page.waitForTimeout(400)
      // Not awaited here: the probe waits for the next click, so awaiting it before `openChat`
      // would hang. The selector goes in as an argument because the function runs in the page,
      // where this module's names don't exist.
      const shown = page.evaluate((selector) => probe.framesAfterClick(selector), MESSAGE)
      await openChat(page, name)
      if (kept) frames.push(await shown)
      else await shown
      // The newest page is written a moment later.
      await page.waitForTimeout(1000)
      await closeChat(page)
    }
  }
  return [
    {
      what: "open a chat whose newest page is cached: frames until its messages are painted",
      value: median(frames),
      unit: "",
      goal: { at: 2, of: "value" },
    },
  ]
}

export async function measureLongChat({ anna: page, open, world }: Stage): Promise<Figure[]> {
  const devtools = await page.context().newCDPSession(page)
  const heap = async () => {
    await page.waitForTimeout(1500)
    // Garbage must be gone before the reading, or `before` and `after` would differ by chance.
    for (let i = 0; i < 12; i++) await devtools.send("HeapProfiler.collectGarbage")
    return (await devtools.send("Runtime.getHeapUsage")).usedSize / MB
  }
  await page.goto("/")
  await page.waitForLoadState("networkidle")
  // Once open and closed: the code of the screen stays.
  await openChat(page, world.longChat)
  await page.locator(MESSAGE).last().waitFor()
  await closeChat(page)
  const before = await heap()

  await openChat(page, world.longChat)
  // The last message answers the first: a press on the quote loads all that lies between.
  await page.locator(MESSAGE).last().getByRole("button").first().click()
  // The first message's row is the sign that the whole history is in the list, so `full` is read
  // after this.
  await page.locator(`#msg-${world.firstId}`).waitFor({ timeout: 120_000 })
  const full = await heap()

  await page.getByTitle("Вниз").click()
  await page.waitForTimeout(1000)
  // Call it once for a loaded page: `watchKeys` adds a listener and `probe.keys` is not emptied.
  // Of 100 times in order, 0.95 picks the one at index 95.
  const keysOn = async (page: Page) => {
    await page.evaluate(() => probe.watchKeys())
    for (let i = 0; i < 100; i++) {
      await page.keyboard.press(i % 6 === 5 ? "Space" : "KeyA")
      await page.waitForTimeout(35)
    }
    return percentile(await page.evaluate(() => probe.keys), 0.95)
  }
  /** In per cent. The frames' clock is not exact to the last digit. */
  const lateFrames = async (page: Page) => {
    const frames = await page.evaluate(() => probe.scrollFrames("[role=log]"))
    return (100 * frames.filter((frame) => frame > 17.5).length) / frames.length
  }
  const bare = await open()
  await bare.goto("/empty.html")
  await bare.setContent(BARE_PAGE)
  await bare.locator("textarea").focus()
  const bareKeys = await keysOn(bare)
  const bareFrames = await lateFrames(bare)
  await bare.context().close()
  await page.getByLabel("Сообщение", { exact: true }).focus()
  const keys = await keysOn(page)
  await page.getByLabel("Сообщение", { exact: true }).fill("")

  // Scrolling starts at the newest message and goes up until the top, so it comes after the
  // typing.
  const frames = await lateFrames(page)

  await closeChat(page)
  const after = await heap()
  return [
    {
      what: "a key press in the composer, 10,000 messages in the list: 95 % within",
      value: keys,
      unit: "ms",
      floor: { what: "a bare text field", value: bareKeys },
      goal: { at: 16, of: "difference" },
    },
    {
      what: "scroll through 10,000 messages: frames later than 17 ms",
      value: frames,
      unit: "%",
      floor: { what: "an empty box of the same height", value: bareFrames },
      goal: { at: 5, of: "value" },
    },
    {
      what: "memory with 1,000 chats and one of 10,000 messages open",
      value: full,
      unit: "MB",
      goal: { at: 150, of: "value" },
    },
    {
      what: "the same after the chat was closed",
      value: after,
      unit: "MB",
      floor: { what: "before it was opened", value: before },
      goal: { at: 1.1, of: "ratio" },
    },
  ]
}

export async function measureMessage({ anna, boris, lab, world }: Stage): Promise<Figure[]> {
  await anna.goto("/")
  await boris.goto("/")
  await openChat(anna, world.longChat)
  await openChat(boris, "Анна Соколова")
  await anna.waitForTimeout(2000)
  const times: number[] = []
  for (let i = 0; i < 25; i++) {
    const text = `Слово ${i}.`
    await anna.getByLabel("Сообщение", { exact: true }).fill(text)
    // Both watchers are set before the click, and the 100 ms below let them settle in their pages.
    // The number makes the text new, so "Слово 6." at the end of the list can't pass for "Слово
    // 7.".
    const clicked = anna.evaluate(() => probe.clicked())
    const told = boris.evaluate((text) => probe.told(text), text)
    await anna.waitForTimeout(100)
    await anna.getByRole("button", { name: "Отправить", exact: true }).click(PRESS)
    // Both are milliseconds since 1970, so times from two pages can be subtracted.
    times.push((await told) - (await clicked))
    await anna.waitForTimeout(200)
  }
  return [
    {
      what: "a message: from the press on send to the other side's screen",
      value: median(times),
      unit: "ms",
      floor: { what: "a bare socket round trip", value: await lab.evaluate(() => window.lab.roundTrip()) },
      goal: { at: 30, of: "difference" },
    },
  ]
}
