import { expect, test } from "vitest"
import { newPerson } from "../../../../tests/harness/people.ts"
import { openTab, signIn, signOut } from "../../../../tests/harness/tab.ts"
import { dropWait } from "./socket.ts"
import { retryWait } from "./start-up.ts"

test("a service that stays away is asked less and less often", () => {
  const seconds = (wait: (tries: number) => number) => [0, 1, 2, 3, 4, 5, 50].map((tries) => wait(tries) / 1000)
  expect(seconds(retryWait)).toEqual([5, 10, 20, 40, 60, 60, 60])
  expect(seconds(dropWait)).toEqual([1, 2, 4, 8, 16, 30, 30])
})

test("old media go at the start, but never by a clock that runs ahead", async () => {
  const tab = await openTab()
  await signOut(tab)
  await signIn(tab, await newPerson(import.meta.env.VITE_API_BASES.split(",")[0]))
  const day = 86_400_000
  tab.setMediaKeepDays(30)
  for (const [id, age] of [31, 1].entries())
    await tab.storeMedia(id, new Blob(["x"]), "image/png", null, Date.now() - age * day)
  const tonight = new Date(Date.now() + day / 2).toISOString()
  await tab.storeMedia(2, new Blob(["x"]), "image/png", null, Date.now(), { expires_at: tonight })
  const kept = async () => (await tab.listMedia()).map(({ id }) => id)
  const start = () =>
    new Promise((end) => {
      const steps = { cached: false, takeMe() {}, loadLists: async () => {}, onFailed: end, end }
      tab.runStartUp({ ...steps, onReady: () => end("ready") })
    })

  const { Date: clock } = tab.frame.contentWindow as Window & typeof globalThis
  const now = clock.now
  clock.now = () => now() + 365 * day
  expect([await start(), await kept()]).toEqual(["ready", [0, 1, 2]])
  clock.now = () => now() + 0.9 * day
  expect(await start()).toBe("ready")
  await expect.poll(kept).toEqual([1, 2])
  tab.close()
})

test("a start that failed is tried again, also with no chats to show meanwhile", async () => {
  const tab = await openTab()
  await signOut(tab)
  await signIn(tab, await newPerson(import.meta.env.VITE_API_BASES.split(",")[0]))
  const told: (string | undefined)[] = []
  const tell = (text?: string) => void told.push(text)
  const loadLists = async () => {
    if (told.length === 0) throw new Error("нет сети")
  }
  const { stop } = tab.runStartUp({
    cached: false,
    takeMe() {},
    loadLists,
    onFailed: tell,
    end: tell,
    onReady: () => tell("ready"),
  })
  await expect.poll(() => told, { timeout: 60_000 }).toEqual(["нет сети", "ready"])
  stop()
  tab.close()
})
