import type { Page } from "playwright"
import type { World } from "./world.ts"

/** What every measure stands on. */
export interface Stage {
  world: World
  /** A page in a browser of its own. */
  open(): Promise<Page>
  /** Signed in, each where their chats are. */
  anna: Page
  boris: Page
  /** Signed in as somebody without chats. */
  lab: Page
}

/** The function that it gives tells what the page's main thread has done so far, in milliseconds. Each page counts anew. */
export async function watchThread(page: Page): Promise<() => Promise<number>> {
  const devtools = await page.context().newCDPSession(page)
  // Only the time in which the thread ran: others may use the machine.
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" })
  return async () => {
    const { metrics } = await devtools.send("Performance.getMetrics")
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000
  }
}
