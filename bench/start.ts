import type { Page } from "playwright"
import { signIn } from "../tests/fixtures.ts"
import { type Figure, median } from "./figures.ts"
import type { Stage } from "./main.ts"
import { compressedSize, librariesSize } from "./site.ts"

const LIST = "section[aria-label='Список чатов'] li"
const STARTS = 11
const KB = 1000

/** What the page has asked for so far, of scripts and styles. */
function countBytes(page: Page) {
  const asked = new Map<string, Promise<number>>()
  page.on("request", (request) => {
    if (!["script", "stylesheet"].includes(request.resourceType())) return
    const size = async () => compressedSize(await (await request.response())!.body())
    if (!asked.has(request.url())) asked.set(request.url(), size())
  })
  return async () => (await Promise.all(asked.values())).reduce((sum, bytes) => sum + bytes, 0) / KB
}

export async function measureSizes({ open, world }: Stage): Promise<Figure[]> {
  const page = await open()
  const loaded = countBytes(page)
  await page.addInitScript("localStorage.setItem('vm_welcome_seen', '1')")
  await page.goto("/")
  await page.getByLabel("Логин").waitFor()
  await page.waitForLoadState("networkidle")
  const signInScreen = await loaded()
  await signIn(page, world.anna)
  await page.locator(LIST).first().waitFor()
  const list = await loaded()
  await page.context().close()
  return [
    {
      what: "scripts and styles of the sign-in screen, compressed",
      value: signInScreen,
      unit: "kB",
      floor: { what: "its libraries alone", value: (await librariesSize()) / KB },
      goal: { at: 160, of: "value" },
    },
    {
      what: "the same until the chat list can be used",
      value: list,
      unit: "kB",
      goal: { at: 230, of: "value" },
    },
  ]
}

export async function measureStart({ anna: page }: Stage): Promise<Figure[]> {
  const start = async (path: string, selector: string) => {
    await page.goto(path, { waitUntil: "commit" })
    const time = await page.evaluate((selector) => probe.painted(selector), selector)
    // What follows belongs to this start and must not slow the next one down.
    await page.waitForLoadState("networkidle")
    await page.waitForTimeout(300)
    return time
  }
  const times: number[] = []
  const empty: number[] = []
  for (let i = 0; i < STARTS; i++) {
    empty.push(await start("/empty.html", "#boot-splash"))
    times.push(await start("/", LIST))
  }

  const devtools = await page.context().newCDPSession(page)
  await devtools.send("Emulation.setCPUThrottlingRate", { rate: 4 })
  const tasks: number[] = []
  for (let i = 0; i < 5; i++) {
    await start("/", LIST)
    await page.waitForTimeout(2000)
    tasks.push(await page.evaluate(() => probe.longestTask()))
  }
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
      what: "the same on a CPU slowed 4 ×: longest task",
      value: median(tasks),
      unit: "ms",
      goal: { at: 200, of: "value" },
    },
  ]
}
