/*
 * Puts one chat through fifty random steps on three pages, then requires the same messages, once
 * and in order, in all of them. A step either sends three texts from one page or runs one of the
 * actions that reload, switch chats, load history or disturb the service. What was sent gathers in
 * `said`, for the comparison at the end, and the steps in `steps`, to be shown when a check fails.
 */
import type { Page } from "playwright/test"
import { connected, expect, openTab, test } from "../../../../tests/harness/page.ts"

test.use({ screens: "none" })

const SEEDS = [8, 13]
const STEPS = 50

/** The same numbers for the same seed, 0 to 1. */
function randomFrom(seed: number) {
  let state = seed
  return () => {
    // `Math.imul` keeps the low 32 bits exact where a plain product would be rounded. The mask
    // clears the sign, so the result stays below 1: seed 8 gives 238199713, which is 0.11, and
    // with three pages the first step falls to page 0.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return state / 0x80000000
  }
}

const openChat = async (page: Page, chatId: number) => {
  await page.waitForFunction((id) => window.vm.chat(id), chatId)
  await page.evaluate((id) => {
    window.talk.openChat(id)
    // A message shown twice for a moment is a fault too.
    window.talk.chat.subscribe(({ messages }) => {
      // Compared by send id, which a copy on its way and the server's row share. Two messages
      // without one would count as the same.
      const sends = messages.map(({ client_id, meta }) => client_id ?? meta.client_id)
      const twice = messages.filter((_, index) => sends.indexOf(sends[index]) < index)
      if (twice.length) console.error("twice:", twice.map(({ payload }) => payload.text).join())
    })
  }, chatId)
}

for (const seed of SEEDS) {
  test(`whatever happens in the middle of a send, all see the same words, once and in order (${seed})`, async ({
    mirrors,
    person,
    service,
  }) => {
    const random = randomFrom(seed)
    const pick = <T>(list: T[]): T => list[Math.floor(random() * list.length)]!
    const [anna, boris] = await Promise.all([person("Анна"), person("Борис")])
    const chatId = await anna.page.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, boris.user)
    const saved = await anna.page.evaluate(async () => (await window.vm.app().openSaved()).id)
    await openChat(anna.page, chatId)
    // More than a page.
    const before = Array.from({ length: 65 }, (_, i) => `до ${i}`)
    await anna.page.evaluate((texts) => Promise.all(texts.map((text) => window.talk.chat.sendText(text))), before)
    const tab = await openTab(anna.page)
    const pages = [anna.page, boris.page, tab]
    const faults: string[] = []
    // Hung on the `Page`, so it outlives `page.reload()`. The subscription inside the page
    // doesn't, which is why `reload` opens the chat again.
    for (const page of pages) page.on("console", (line) => line.text().startsWith("twice:") && faults.push(line.text()))
    await openChat(boris.page, chatId)
    await connected(tab)
    await openChat(tab, chatId)

    const said: string[][] = pages.map(() => [])
    const steps: string[] = []
    const actions: Record<string, (page: Page) => Promise<unknown>> = {
      async reload(page) {
        // Words that aren't sealed yet go back to the message field when the page closes (see
        // letters.ts), and would be missing at the end.
        await page.waitForFunction(() => window.talk.isSealed())
        await page.reload()
        await openChat(page, chatId)
      },
      async otherChat(page) {
        // The saved chat is Anna's own; Boris only opens the same chat anew.
        if (page !== boris.page) await openChat(page, saved)
        await openChat(page, chatId)
      },
      older: (page) => page.evaluate(() => void window.talk.chat.loadMore().catch(() => {})),
      newest: (page) => page.evaluate(() => void window.talk.chat.reload()),
      retry: (page) =>
        page.evaluate(() => {
          const { messages } = window.talk.chat.getState()
          for (const message of messages) if (message.failed) void window.talk.chat.retryMessage(message)
        }),
      loseAnswer: () => service.tell("lose-next", { method: "POST", path: `/api/chats/${chatId}/messages` }),
      dropSockets: () => service.tell("drop-sockets", {}),
      lateEvents: () => service.tell("late-events", { ms: pick([0, 50, 200]) }),
      async noNetwork(page) {
        await mirrors[0]!.down()
        await page.waitForTimeout(random() * 300)
        await mirrors[0]!.up()
      },
    }
    for (let i = 0; i < STEPS; i++) {
      const who = Math.floor(random() * pages.length)
      const page = pages[who]!
      if (random() < 0.4) {
        const texts = Array.from({ length: 3 }, (_, part) => `${who}: ${i}.${part}`)
        said[who]!.push(...texts)
        steps.push(`say ${who}`)
        // Not waited for, and a refusal is swallowed: the sends have to overlap the next steps,
        // and the poll at the end decides whether they arrived.
        await page.evaluate((texts) => {
          for (const text of texts) window.talk.chat.sendText(text).catch(() => {})
        }, texts)
      } else {
        const name = pick(Object.keys(actions))
        steps.push(`${name} ${who}`)
        await actions[name]!(page)
      }
      await page.waitForTimeout(random() * 50)
    }
    await service.tell("late-events", { ms: 0 })

    const lines = async (page: Page) => {
      await connected(page)
      return page.evaluate(async () => {
        // What is left goes out at once.
        window.dispatchEvent(new Event("online"))
        while (window.talk.chat.getState().hasMore) await window.talk.chat.loadMore()
        return window.talk.lines()
      })
    }
    const hint = `${seed}: ${steps.join(", ")}`
    // Sorted, since order is checked apart below. A message shown twice still fails: it makes the
    // list one longer.
    const inAll = async () => (await Promise.all(pages.map(lines))).map((all) => all.toSorted())
    const expected = [...before, ...said.flat()].sort()
    await expect.poll(inAll, { message: hint, timeout: 120_000 }).toEqual(pages.map(() => expected))
    const all = await lines(boris.page)
    // Only the order within one page's texts is fixed, such as `2: 7.0`, `2: 7.1`, `2: 7.2`; how
    // the pages' texts mix depends on the run.
    for (const [who, texts] of said.entries()) {
      expect(
        all.filter((line) => line.startsWith(`${who}:`)),
        hint,
      ).toEqual(texts)
    }
    const ids = await Promise.all(pages.map((page) => page.evaluate(() => window.talk.ids())))
    expect(ids, hint).toEqual(pages.map(() => ids[0]))
    expect(faults, hint).toEqual([])
  })
}
