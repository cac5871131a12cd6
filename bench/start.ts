/*
 * Measures what the app loads and does before its first screen can be used. Sizes are taken in a
 * fresh context, first at the sign-in screen and then after a reload with the list kept on the
 * device. Start times, main thread work and longest tasks come from Anna's page, where the first
 * two alternate with the empty page as a floor. The init scripts set up the `probe.seen` entries
 * that are awaited later.
 */
import type { Page } from "playwright"
import { fillSignIn } from "../tests/harness/page.ts"
import { type Figure, median } from "./figures.ts"
import { compressedSize, librariesSize } from "./site.ts"
import { type Stage, watchThread } from "./stage.ts"

const LIST = "section[aria-label='Список чатов'] li"
const SIGN_IN = "#root input"
const EMPTY = "#boot-splash"
const STARTS = 11
const KB = 1000

/** Size of the scripts and styles that the page had asked for when it first showed the element. */
async function loadedFor(page: Page, selector: string): Promise<number> {
  // The selector must have been given to `watchFor` before the page loaded, or there is no promise
  // to wait for.
  const urls = await page.evaluate(async (selector) => {
    const shown = await probe.seen[selector]!
    const files = performance.getEntriesByType("resource").filter(({ name }) => /\.(js|css)$/.test(name))
    // Counts by the time of the request: if the element was shown at 400 ms, a script asked for at
    // 390 counts and one at 410 doesn't.
    return files.filter(({ startTime }) => startTime < shown).map(({ name }) => name)
  }, selector)
  // A file asked for twice counts once. It is fetched again and compressed here, so the size
  // doesn't depend on how the service sent it.
  const files = await Promise.all([...new Set(urls)].map(async (url) => (await fetch(url)).text()))
  return files.reduce((sum, file) => sum + compressedSize(file), 0) / KB
}

export async function measureSizes({ open, world }: Stage): Promise<Figure[]> {
  const page = await open()
  await page.addInitScript(`probe.watchFor("${SIGN_IN}", "${LIST}")`)
  await page.addInitScript("localStorage.setItem('vm_welcome_seen', '1')")
  await page.goto("/")
  const signInScreen = await loadedFor(page, SIGN_IN)
  await fillSignIn(page, world.anna)
  // The size is not used; the call waits until the list is there after the sign-in.
  await loadedFor(page, LIST)
  // The device keeps the list a moment later.
  await page.waitForTimeout(2000)
  // A new document has new resource entries, so what the sign-in loaded is not counted.
  await page.reload()
  const list = await loadedFor(page, LIST)
  await page.context().close()
  return [
    {
      what: "scripts and styles of the sign-in screen, compressed",
      value: signInScreen,
      unit: "kB",
      floor: { what: "its libraries alone", value: (await librariesSize()) / KB },
      goal: { at: 150, of: "value" },
    },
    {
      what: "the same until the chat list can be used, at an ordinary start",
      value: list,
      unit: "kB",
      goal: { at: 210, of: "value" },
    },
  ]
}

export async function measureStart({ anna: page }: Stage): Promise<Figure[]> {
  // Init scripts run at each navigation, so the path decides what to watch: the list in the app,
  // the splash in the empty page.
  await page.addInitScript(`probe.watchFor(location.pathname === "/" ? "${LIST}" : "${EMPTY}")`)
  const start = async (path: string, selector: string) => {
    await page.goto(path)
    const time = await page.evaluate((selector) => probe.seen[selector]!, selector)
    // What follows belongs to this start and must not slow the next one down.
    await page.waitForLoadState("networkidle")
    await page.waitForTimeout(300)
    return time
  }
  const times: number[] = []
  const empty: number[] = []
  for (let i = 0; i < STARTS; i++) {
    empty.push(await start("/empty.html", EMPTY))
    times.push(await start("/", LIST))
  }

  // A second round, so that the times above were taken before the counting was switched on.
  const workDone = await watchThread(page)
  const work: number[] = []
  const emptyWork: number[] = []
  for (let i = 0; i < STARTS; i++) {
    for (const [path, selector, found] of [
      ["/empty.html", EMPTY, emptyWork],
      ["/", LIST, work],
    ] as const) {
      await start(path, selector)
      await page.waitForTimeout(2000)
      found.push(await workDone())
    }
  }
  const devtools = await page.context().newCDPSession(page)
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 })
  const tasks: number[] = []
  for (let i = 0; i < 5; i++) {
    await start("/", LIST)
    await page.waitForTimeout(2000)
    tasks.push(await page.evaluate(() => probe.longestTask()))
  }
  // Ends the slowdown with its session; Anna's page serves other measures too.
  await devtools.detach()
  return [
    {
      what: "start with a cached list of 1,000 chats: first rows painted",
      value: median(times),
      unit: "ms",
      floor: { what: "an empty page of the same build", value: median(empty) },
      goal: { at: 2.5, of: "ratio" },
    },
    {
      what: "the same: all that the main thread does",
      value: median(work),
      unit: "ms",
      floor: { what: "an empty page of the same build", value: median(emptyWork) },
      goal: { at: 20, of: "ratio" },
    },
    {
      what: "the same on a CPU slowed 4 ×: longest task",
      value: median(tasks),
      unit: "ms",
      goal: { at: 200, of: "value" },
    },
  ]
}
