/*
 * Drives real browser pages against a running service to check that what is written in a chat
 * arrives once, in order, and outlives lost answers, outages and restarts. Most tests take two
 * people from `pair`, whose chat already holds "начали", then disturb the traffic with page
 * routes, stop the page's socket with `store.stop()` or take the service away. Afterwards they
 * poll the shown lines of both sides with `shows` and compare the ids with `agree`. A disturbance
 * has to be lifted with `allRoutesEnd` before normal traffic is expected again.
 */
import type { ChatReply } from "@contract/chat.ts"
import type { Page, Route } from "playwright/test"
import { test as base, connected, enter, expect, openTab } from "../../../../tests/harness/page.ts"
import { newPerson } from "../../../../tests/harness/people.ts"
import type { ServerChatMessage } from "../shared/message.ts"

/**
 * These live on the page between two `evaluate` calls. One call starts the work and returns
 * without waiting for it, a later one awaits the promise, and the test can look at the page in
 * between.
 */
declare global {
  interface Window {
    /** How many of the things done at once were refused. */
    deeds?: Promise<number>
    /** By the socket. */
    told?: Promise<unknown>
  }
}

/**
 * The fixtures hand over functions, so the setup or the outage happens at the point of the test
 * that calls them, and more than once if need be.
 */
interface Fixtures {
  /** Two people who both look at their chat. */
  pair: () => Promise<{ anna: Page; boris: Page; chatId: number }>
  /** Nobody reaches the service until the job is done. */
  withoutService: (job: () => Promise<unknown>) => Promise<void>
  /**
   * `look` runs while the service is still away, so all that it sees was kept on the device.
   * Afterwards the page stays open on the chat and the service is back.
   */
  restartOffline: (page: Page, chatId: number, look: () => Promise<unknown>) => Promise<void>
}

const test = base.extend<Fixtures>({
  pair: ({ person }, use) =>
    use(async () => {
      const [anna, boris] = await Promise.all([person("Анна"), person("Борис")])
      const chatId = await anna.page.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, boris.user)
      // The order matters: the first message is there before Boris opens the chat, so it comes to
      // him with the history. This is why the expected lists of the tests begin with "начали".
      await openChat(anna.page, chatId)
      await say(anna.page, "начали")
      await openChat(boris.page, chatId)
      return { anna: anna.page, boris: boris.page, chatId }
    }),
  withoutService: ({ mirrors }, use) =>
    use(async (job) => {
      // `finally` brings the mirrors back even when an expectation inside the job fails. The job
      // has to be finished by then, so whatever must happen offline is awaited in it.
      for (const mirror of mirrors) await mirror.down()
      try {
        await job()
      } finally {
        for (const mirror of mirrors) await mirror.up()
      }
    }),
  restartOffline: ({ withoutService }, use) =>
    use(async (page, chatId, look) => {
      // The chat list and the history are kept a moment after they changed.
      await page.waitForTimeout(2500)
      // The reload lies inside the outage. Before it, the page could still show what it has in
      // memory; after a reload with the service there, it could load everything anew.
      await withoutService(async () => {
        await page.reload()
        await openChat(page, chatId)
        await look()
      })
    }),
})
test.use({ screens: "none", maxFileMb: 200 })

const openChat = async (page: Page, chatId: number) => {
  // After a reload, or when somebody else has just created the chat, the page doesn't know it at
  // once. Opening comes after that, and the last wait ends when the history was loaded or the
  // attempt was given up.
  await page.waitForFunction((id) => window.vm.chat(id), chatId)
  await page.evaluate((id) => window.talk.openChat(id), chatId)
  await page.waitForFunction(() => !window.talk.chat.getState().loading)
}

/** What the page sends arrives, but nobody tells it. */
const loseAnswers = (page: Page) =>
  page.route("**/messages", async (route) => {
    // `fetch` returns when the service has answered, so the message is stored before the page's
    // own request is broken off. The other way round it would be a message that was never sent.
    await route.fetch()
    await route.abort()
  })
/**
 * `wait` lets handlers that are already running come to their end, so none of them touches a
 * request of the next phase of the test.
 */
const allRoutesEnd = (page: Page) => page.unrouteAll({ behavior: "wait" })

/**
 * All texts are handed over in one go, without waiting for one another, so their order is up to
 * the client. `allSettled` keeps a refused send from failing the test; who cares for the outcome
 * reads it from the result.
 */
const say = (page: Page, ...texts: string[]) =>
  page.evaluate((texts) => Promise.allSettled(texts.map((text) => window.talk.chat.sendText(text))), texts)
/**
 * The tests read the state of a message from the end of its line: `!` for one that failed, `…` for
 * one that is still waiting, nothing for one that has arrived.
 */
const lines = (page: Page) => page.evaluate(() => window.talk.lines())
/**
 * The whole list is compared, so a doubled or misplaced line fails as well. Polling stops at the
 * first match, though: a copy that comes later goes unnoticed unless the test waits and looks
 * again.
 */
const shows = (page: Page, expected: string[], timeout = 30_000) =>
  expect.poll(() => lines(page), { timeout }).toEqual(expected)
/** Both hold the same messages, in the same order. */
const agree = async (a: Page, b: Page) =>
  expect(await a.evaluate(() => window.talk.ids())).toEqual(await b.evaluate(() => window.talk.ids()))

// The same message reaches its sender twice, as the answer to the request and as an echo through
// the socket. Each half of the test delays one of the two, and the sender must show one line
// either way.
test("words arrive once and in order, whether the echo or the answer is faster", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  // The message is stored when `fetch` returns, so the socket has 300 ms to bring the echo before
  // the page gets its answer.
  await anna.route("**/messages", async (route) => {
    const answer = await route.fetch()
    await new Promise((done) => setTimeout(done, 300))
    await route.fulfill({ response: answer })
  })
  await say(anna, "раз", "два", "три")
  await shows(boris, ["начали", "раз", "два", "три"])
  await shows(anna, ["начали", "раз", "два", "три"])
  await allRoutesEnd(anna)

  // The other way round: what the socket tells comes late.
  await anna.routeWebSocket(/socket\.io/, (near) => {
    // With a handler on the server's side Playwright no longer passes those messages on by itself,
    // so the handler has to send them. What the page sends still goes straight through.
    const far = near.connectToServer()
    far.onMessage((message) => void setTimeout(() => near.send(message), 300))
  })
  // A socket route takes effect for sockets that are opened after it was set, so the page has to
  // connect anew.
  await anna.reload()
  await connected(anna)
  await openChat(anna, chatId)
  const outcome = say(anna, "четыре", "пять")
  await shows(boris, ["начали", "раз", "два", "три", "четыре", "пять"])
  await outcome
  expect(await lines(anna)).toEqual(["начали", "раз", "два", "три", "четыре", "пять"])
  // Longer than the 300 ms by which the socket lags: a late echo has had its chance to add a
  // second line before the ids are compared.
  await anna.waitForTimeout(700)
  await agree(anna, boris)
})

// Five posts get through, the others are held until the service has stopped. The words left over
// must then go out by themselves once it is back, in their old order and without a second copy of
// those that were stored.
test("the service dies in the middle of a send: nothing is lost and nothing comes twice", async ({ pair, service }) => {
  const { anna, boris } = await pair()
  const words = Array.from({ length: 12 }, (_, i) => `слово ${i + 1}`)
  let died = () => {}
  const death = new Promise<void>((resolve) => {
    died = resolve
  })
  // The sixth post and all later ones wait here for `died()`. Continuing them may fail, since the
  // page can have given up the request meanwhile.
  let posts = 0
  await anna.route("**/messages", async (route) => {
    // The rest is on its way when the service dies, however slow the machine is.
    if (++posts > 5) await death
    await route.continue().catch(() => {})
  })
  await anna.evaluate((words) => {
    for (const word of words) window.talk.chat.sendText(word).catch(() => {})
  }, words)
  // More than four lines means "начали" and at least four of the words: some have surely arrived,
  // while others are still held at the route.
  await boris.waitForFunction(() => window.talk.lines().length > 4)
  await service.stop()
  died()
  // The failure has to show before the service is started again, otherwise the test could pass
  // without anything having failed. `netFail` must mark it as one of the connection.
  await anna.waitForFunction(() => window.talk.lines().some((line) => line.endsWith("!")))
  expect(await anna.evaluate(() => window.talk.chat.getState().messages.find(({ failed }) => failed)?.netFail)).toBe(
    true,
  )
  await service.startAgain()
  // Nothing here asks for the outbox to be sent. The page has to notice the service by itself,
  // hence the long time.
  await shows(anna, ["начали", ...words], 120_000)
  await shows(boris, ["начали", ...words])
  await agree(anna, boris)
})

test("a lost answer is no failure once the message is seen to be there", async ({ pair }) => {
  const { anna, boris } = await pair()
  await loseAnswers(anna)
  // The request was broken off, yet the promise must be fulfilled: the socket is still running and
  // shows the message in the chat.
  const [outcome] = await say(anna, "дошло?")
  expect(outcome?.status).toBe("fulfilled")
  await shows(anna, ["начали", "дошло?"])
  await shows(boris, ["начали", "дошло?"])

  // Without a socket nobody sees it: the outbox sends it once more, and the server answers the stored one.
  await anna.evaluate(() => window.vm.store.stop())
  await say(anna, "а это?")
  expect(await lines(anna)).toEqual(["начали", "дошло?", "а это?!"])
  await allRoutesEnd(anna)
  // The routes go first and the socket starts after them. Started earlier, the next try would lose
  // its answer too.
  await anna.evaluate(() => window.vm.store.start())
  await shows(anna, ["начали", "дошло?", "а это?"])
  await shows(boris, ["начали", "дошло?", "а это?"])

  // Taken back by then, it doesn't stay where it has arrived.
  await loseAnswers(anna)
  await anna.evaluate(() => window.vm.store.stop())
  await say(anna, "не тебе")
  await shows(boris, ["начали", "дошло?", "а это?", "не тебе"])
  // The last id belongs to the line that counts as failed here, while Boris already has the
  // message. Removing it locally must therefore also take it back from the service once there is a
  // connection.
  await anna.evaluate(() => window.talk.chat.removeLocal(window.talk.ids().at(-1)!))
  await allRoutesEnd(anna)
  await anna.evaluate(() => window.vm.store.start())
  await shows(boris, ["начали", "дошло?", "а это?"])
  await shows(anna, ["начали", "дошло?", "а это?"])
  await agree(anna, boris)

  // Deleted on another device before that, it doesn't come back as one that failed.
  await loseAnswers(anna)
  await anna.evaluate(() => window.vm.store.stop())
  await say(anna, "лишнее")
  await shows(boris, ["начали", "дошло?", "а это?", "лишнее"])
  // Boris is asked for the id because Anna's page never got the answer that carries it. The
  // deletion goes straight to the API, past her open chat, as if another device had done it.
  const id = await boris.evaluate(() => window.talk.ids().at(-1))
  await anna.evaluate((id) => window.vm.api(`/api/messages/${id}`, { method: "DELETE" }), id)
  await allRoutesEnd(anna)
  await anna.evaluate(() => window.vm.store.start())
  await shows(anna, ["начали", "дошло?", "а это?"])
})

test("a text that the service doesn't take for the moment keeps its place; one that it can't digest lets others pass", async ({
  pair,
}) => {
  const { anna, boris } = await pair()
  // The route is set once and asks this function at each request. The test changes how the service
  // behaves by assigning another one, without a moment in which no route is set.
  let refusal = (_body: string | null): number | undefined => undefined
  await anna.route("**/messages", (route) => {
    const status = refusal(route.request().postData())
    return status ? route.fulfill({ status, json: { error: "Занято" } }) : route.continue()
  })
  for (const [text, status] of [
    ["раз", 503],
    ["два", 429],
  ] as const) {
    refusal = () => status
    await say(anna, text)
  }
  expect(await lines(anna)).toEqual(["начали", "раз!", "два!"])
  refusal = () => undefined
  // The new text must not overtake the two that were refused: sending it brings them out first,
  // which is why Boris gets all three in the order of writing.
  await say(anna, "три")
  await shows(boris, ["начали", "раз", "два", "три"])
  let bad: string | null = null
  refusal = (body) => {
    // The first body that comes by is remembered as the bad one, here that of "четыре". It gets
    // 500 at every try with the same body, while "пять" differs and passes.
    bad ??= body
    return body === bad ? 500 : undefined
  }
  await say(anna, "четыре")
  await say(anna, "пять")
  await shows(boris, ["начали", "раз", "два", "три", "пять"])
  refusal = () => undefined
  await anna.evaluate(() => window.talk.flushOutbox())
  // The words that were held up stand last now: the order in the chat is that of arrival at the
  // service, and "пять" was stored before them.
  await shows(boris, ["начали", "раз", "два", "три", "пять", "четыре"])
  await agree(anna, boris)
})

test("what waits goes with its chat", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  // With the whole service away, it would go out as soon as the connection is back.
  await anna.route("**/messages", (route) => route.abort())
  await say(anna, "поздно")
  // First it must be certain that something is waiting; otherwise the empty outbox after the
  // deletion would prove nothing.
  expect(await anna.evaluate(() => window.talk.hasUnsent())).toBe(true)
  await anna.evaluate((id) => window.vm.app().deleteChat(window.vm.chat(id)!), chatId)
  await expect.poll(() => anna.evaluate(() => window.talk.hasUnsent())).toBe(false)
  await allRoutesEnd(anna)
  // With the route lifted, anything left in the outbox would go out now. Boris then writes into
  // the same chat, and his list must not contain "поздно".
  await anna.evaluate(() => window.talk.flushOutbox())
  await say(boris, "ещё тут?")
  await shows(boris, ["начали", "ещё тут?"])
})

test("words that can't be sealed stay with their chat", async ({ pair }) => {
  const { anna, chatId } = await pair()
  await anna.evaluate(() => window.vm.loseKeys())
  await openChat(anna, chatId)
  await say(anna, "без ключа")
  const shown = await lines(anna)
  expect(shown.at(-1)).toBe("без ключа!")
  // Opening the chat again builds the list anew. The failed line must be in it as before, so the
  // whole list is compared with the first one and not just its end.
  await openChat(anna, chatId)
  expect(await lines(anna)).toEqual(shown)
})

test("two tabs that send what waits at the same moment send it once, oldest first", async ({
  withoutService,
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  const other = await openTab(anna)
  await connected(other)
  await openChat(other, chatId)
  const posts: string[] = []
  // Listening on the context counts the requests of both tabs. Requests that ended without any
  // response don't count, so three messages must make exactly three, whichever tab sends which.
  anna.context().on("response", (answer) => {
    if (answer.request().method() === "POST" && answer.url().endsWith("/messages")) posts.push(answer.url())
  })
  await withoutService(() => say(anna, "один", "два", "три"))
  const flush = (page: Page) => page.evaluate(() => window.talk.flushOutbox())
  // Both tabs have the same three messages before them and start together; each message may be
  // taken by one of them only.
  await Promise.all([flush(anna), flush(other)])
  for (const page of [boris, anna, other]) await shows(page, ["начали", "один", "два", "три"])
  expect(posts).toHaveLength(3)
  await agree(other, boris)
})

test("of two new texts for a message the last one stays, though another tab was faster to send it", async ({
  pair,
}) => {
  const { anna, boris } = await pair()
  const other = await openTab(anna)
  await connected(other)
  let letGo = () => {}
  const held = new Promise<void>((resolve) => {
    letGo = resolve
  })
  // The requests of this tab stand still at the route until `letGo`. Whatever Boris sees before
  // that was brought there by the other tab.
  await anna.route("**/messages", async (route) => {
    await held
    await route.continue()
  })
  // One new text and two edits of the first message are started together. The edits follow each
  // other, so the second one has to win, also after the slower tab's requests are let through.
  const edits = anna.evaluate(() => {
    const { chat } = window.talk
    const [first] = chat.getState().messages
    const texts = ["начнём", "начнём в семь"]
    return Promise.allSettled([chat.sendText("раз"), ...texts.map((text) => chat.editMessage(first!, text))])
  })
  // Two lines are "начали" and the new "раз", whatever the first one reads by now: the page has
  // taken the work in before the other tab is told to send.
  await anna.waitForFunction(() => window.talk.lines().length === 2)
  await other.evaluate(() => window.talk.flushOutbox())
  await shows(boris, ["начнём в семь", "раз"])
  letGo()
  await edits
  for (const page of [boris, anna]) await shows(page, ["начнём в семь", "раз"])
})

test("what another tab has sent while this one slept is no longer on its way here, though it lies pages back", async ({
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  // Without the socket and with its posts broken off, this tab keeps the message as waiting and
  // doesn't hear that the other tab has sent it.
  await anna.evaluate(() => window.vm.store.stop())
  await anna.route("**/messages", (route) => route.abort())
  await say(anna, "из метро")
  const other = await openTab(anna)
  await openChat(other, chatId)
  await other.evaluate(() => window.talk.flushOutbox())
  await expect.poll(() => lines(boris)).toContain("из метро")
  // Seventy newer messages push it out of the newest page of 60. The tab can't find it there when
  // it comes back, and must still stop showing it as waiting.
  const words = Array.from({ length: 70 }, (_, i) => `${i + 1}`)
  await say(boris, ...words)
  await allRoutesEnd(anna)
  await anna.evaluate(() => window.vm.store.start())
  // `slice(10)` leaves "11" to "70", the newest 60. A line for "из метро" at the end would mean
  // that it still counts as unsent.
  await shows(anna, words.slice(10))
})

test("files that another tab is sending are overtaken by voice messages only", async ({ withoutService, pair }) => {
  const { anna, boris, chatId } = await pair()
  const other = await openTab(anna)
  await connected(other)
  await openChat(other, chatId)
  const names = ["1.zip", "2.zip", "3.zip"]
  // The second argument of `makeFile` is the size in MiB: 1 makes 1,048,576 bytes, as a later test
  // checks.
  const send = (page: Page, name: string) =>
    page.evaluate((name) => window.talk.chat.sendFile(window.talk.makeFile(name, 1)).catch(() => {}), name)
  await withoutService(async () => {
    for (const name of names) await send(anna, name)
  })
  let letGo = () => {}
  const held = new Promise<void>((resolve) => {
    letGo = resolve
  })
  let posts = 0
  await anna.route("**/messages", async (route) => {
    // The first post, that of "1.zip", stops here with the tab in the middle of its work. Later
    // posts pass, so that the voice message can go out meanwhile.
    if (route.request().method() === "POST" && ++posts === 1) await held
    await route.continue()
  })
  const flush = (page: Page) => page.evaluate(() => window.talk.flushOutbox())
  const first = flush(anna)
  // The other tab may begin only when the first one is surely busy with the files; otherwise it
  // could take them itself.
  await expect.poll(() => posts).toBe(1)
  await flush(other)
  // Not awaited, because "4.zip" has to wait behind the three files that the first tab still
  // holds. Awaiting it before `letGo` would block the test.
  const last = send(other, "4.zip")
  await anna.evaluate(() => window.talk.chat.sendVoice(new Blob(["Смотри"]), "audio/webm", 1000))
  await shows(boris, ["начали", "🎤 Голосовое"])
  letGo()
  await Promise.all([first, last])
  await shows(boris, ["начали", "🎤 Голосовое", ...[...names, "4.zip"].map((name) => `📎 ${name}`)])
})

test("a file that is sent again overtakes no words, and isn't overtaken by one that was picked just before", async ({
  pair,
}) => {
  const { anna, boris } = await pair()
  // The first two requests are refused: the words and "1.zip". Both are awaited one after the
  // other, so it is certain which of them the refusals hit.
  let tries = 0
  await anna.route("**/messages", (route) =>
    ++tries <= 2 ? route.fulfill({ status: 503, json: { error: "Перегрузка" } }) : route.fallback(),
  )
  await anna.evaluate(async () => {
    const { chat, makeFile } = window.talk
    await chat.sendText("вот").catch(() => {})
    await chat.sendFile(makeFile("1.zip", 1)).catch(() => {})
    const failed = chat.getState().messages.at(-1)!
    // "2.zip" is started without waiting and is on its way when "1.zip" is tried again. The
    // expected order is still that of picking, and the words that failed first go out before both
    // files.
    chat.sendFile(makeFile("2.zip", 1)).catch(() => {})
    await chat.retryMessage(failed)
  })
  await shows(boris, ["начали", "вот", "📎 1.zip", "📎 2.zip"])
})

test("words keep their order when the clock is set back and the page restarts between them", async ({
  withoutService,
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  // The chat list is kept a moment after it changed.
  await anna.waitForTimeout(2500)
  await withoutService(async () => {
    // The clock runs an hour ahead for the first text. The reload drops this override, so "два" is
    // written at an earlier time than "раз", and sorting by time alone would swap them.
    await anna.evaluate(() => {
      const now = Date.now
      Date.now = () => now() + 3_600_000
    })
    await say(anna, "раз")
    await anna.reload()
    await openChat(anna, chatId)
    await say(anna, "два")
  })
  await shows(boris, ["начали", "раз", "два"], 60_000)
})

test("the new text of an old message waits for the service like a new one, over a restart", async ({
  withoutService,
  pair,
  service,
}) => {
  const { anna, boris, chatId } = await pair()
  // The chat list and the history are kept a moment after they changed.
  await anna.waitForTimeout(2500)
  // Failures are swallowed because the service is away in the first part, and in the second its
  // answer gets lost.
  const edit = (text: string) =>
    anna.evaluate((text) => {
      const { chat } = window.talk
      return chat.editMessage(chat.getState().messages[0]!, text).catch(() => {})
    }, text)
  await withoutService(async () => {
    await edit("начнём")
    await edit("начнём в семь")
    await say(anna, "раз")
    await anna.reload()
    await openChat(anna, chatId)
    // Of the two edits the later one shows, although neither has reached the service. The new
    // message behind it is marked as waiting, the edited one isn't.
    await shows(anna, ["начнём в семь", "раз…"])
  })
  for (const page of [boris, anna]) await shows(page, ["начнём в семь", "раз"], 60_000)

  // Its answer is lost, and a minute later another device takes it back: it isn't written a second time.
  await anna.evaluate(() => window.vm.store.stop())
  // The pattern fits the address of a single message. The edit is carried out by the service and
  // the page doesn't learn of it, so it stays in the outbox.
  await anna.route(/\/messages\/\d+$/, async (route) => {
    await route.fetch()
    await route.abort()
  })
  // The sealed content of "начнём в семь" is taken before the next edit. Sent back later through
  // the API, it plays the other device that restores the old text.
  const { id, content, key_version } = await anna.evaluate(() => window.talk.chat.getState().messages[0]!)
  await edit("начнём в восемь")
  await shows(boris, ["начнём в восемь", "раз"])
  await allRoutesEnd(anna)
  // The service's clock moves on a minute, so the text from the other device is clearly newer than
  // the edit whose answer was lost.
  await service.tell("clock", { advance_ms: 60_000 })
  const body = { content, key_version }
  await anna.evaluate(([id, body]) => window.vm.api(`/api/messages/${id}`, { method: "PATCH", body }), [
    id,
    body,
  ] as const)
  await anna.evaluate(() => window.vm.store.start())
  // The outbox must be done with the edit first. Compared earlier, the lines could be right simply
  // because the page hadn't tried again yet.
  await expect.poll(() => anna.evaluate(() => window.talk.hasUnsent())).toBe(false)
  for (const page of [boris, anna]) await shows(page, ["начнём в семь", "раз"])
})

test("what another page than the service's answers takes nothing out of the outbox", async ({ pair }) => {
  const { anna, boris } = await pair()
  const page = { body: "<html>Ведутся работы</html>", contentType: "text/html" }
  // HTML with status 200, HTML with 404, and JSON that isn't the answer to a message. None of them
  // may count as a success or as a final refusal.
  const answers = [page, { ...page, status: 404 }, { json: { status: "soon" } }]
  for (const answer of answers) {
    await anna.route("**/messages", (route) => route.fulfill(answer))
    await say(anna, "слово")
    await anna.evaluate(() => window.talk.chat.sendFile(window.talk.makeFile("смета.zip", 1)).catch(() => {}))
    await allRoutesEnd(anna)
  }
  // Three rounds of a word and a file leave six entries, all of which must still be there to be
  // sent now. The lists are sorted before comparing, as order is not what this test is about.
  await anna.evaluate(() => window.talk.flushOutbox())
  await expect
    .poll(async () => (await lines(boris)).sort())
    .toEqual(["начали", ...answers.flatMap(() => ["слово", "📎 смета.zip"])].sort())
})

test("a page of messages that comes while the history loads is all there, in order", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  let answerNow = () => {}
  const held = new Promise<void>((resolve) => {
    answerNow = resolve
  })
  // The page of history is read from the service at once but handed over late. By then it lacks
  // the 65 messages that came through the socket, and joining it with them must lose neither side.
  await boris.route("**/messages?limit=60", async (route) => {
    const answer = await route.fetch()
    await held
    await route.fulfill({ response: answer })
  })
  const opening = openChat(boris, chatId)
  // No more than fit into the time that the page may take.
  const words = Array.from({ length: 65 }, (_, i) => `${i + 1}`)
  await say(anna, ...words)
  // The answer is let go only after the page has heard at least 65 events, so the messages really
  // came while the history was loading.
  await boris.waitForFunction(() => window.vm.heard.length >= 65)
  answerNow()
  await opening
  await shows(boris, ["начали", ...words])
  await agree(anna, boris)

  // After an absence that was longer than a page, what is missing can still be loaded.
  await allRoutesEnd(boris)
  await boris.evaluate(() => window.vm.store.stop())
  const more = Array.from({ length: 70 }, (_, i) => `потом ${i + 1}`)
  await say(anna, ...more)
  await boris.evaluate(() => window.vm.store.start())
  // Of 70 missed messages the newest page brings 60, from "потом 11" on. The older lines are not
  // shown next to them, as there would be a gap of ten in between.
  await shows(boris, more.slice(10))
  // Loading page by page until nothing is left has to close the gap: 1 + 65 + 70 lines, each of
  // them once.
  while (await boris.evaluate(() => window.talk.chat.getState().hasMore)) {
    await boris.evaluate(() => window.talk.chat.loadMore())
  }
  expect(await lines(boris)).toEqual(["начали", ...words, ...more])

  // Nobody tells him of what becomes of the oldest ones, and the newest page doesn't reach up to them.
  await boris.evaluate(() => window.vm.store.stop())
  // Boris is away while the oldest message is deleted and the second one edited. Both lie more
  // than two pages back from the newest, so reloading the newest page alone wouldn't correct them.
  await anna.evaluate(async () => {
    const { chat } = window.talk
    const [first, second] = chat.getState().messages
    await Promise.all(chat.deleteMessages([Number(first!.id)]))
    await chat.editMessage(second!, "один")
  })
  await boris.evaluate(() => window.vm.store.start())
  await shows(boris, ["один", ...words.slice(1), ...more])
})

test("a large file goes on after a restart of the browser", async ({ person, service, startBrowser }) => {
  // Starting a browser under the same name again has to find what the first one stored, which is
  // what this test lives on.
  const anna = await startBrowser("anna")
  await enter(anna, await newPerson(service.origin))
  await connected(anna)
  const boris = await person("Борис")
  const chatId = await anna.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, boris.user)
  await openChat(anna, chatId)
  await anna.evaluate(() => {
    window.talk.chat.sendFile(window.talk.makeFile("архив.zip", 100)).catch(() => {})
    return new Promise<void>((resolve) => {
      // At 70 percent the page gets a `fetch` that never ends, and only then does the call return.
      // Closing the context thus cuts off an upload that is surely neither at its beginning nor
      // complete.
      const off = window.talk.chat.subscribe(({ progress }) => {
        if ((progress ?? 0) < 0.7) return
        off()
        // The rest must not arrive while the browser closes.
        window.fetch = () => new Promise(() => {})
        resolve()
      })
    })
  })
  await anna.context().close()

  // Just the `PUT` requests after the restart are counted. Their number must stay below 60, which
  // tells a continued upload from one that began anew.
  const slices: string[] = []
  const again = await startBrowser("anna")
  again.on("request", (request) => {
    if (request.method() === "PUT") slices.push(request.url())
  })
  await again.goto("/")
  await connected(again)
  await openChat(again, chatId)
  expect(await lines(again)).toEqual(["📎 архив.zip…"])
  await shows(again, ["📎 архив.zip"], 60_000)
  expect(slices.length).toBeLessThan(60)
  await openChat(boris.page, chatId)
  expect(await lines(boris.page)).toEqual(["📎 архив.zip"])
  await agree(again, boris.page)
  // Arriving isn't enough: the parts from before and after the restart have to make one file
  // again. Boris downloads and opens it, and it must have all 104,857,600 bytes.
  const size = await boris.page.evaluate(async () => {
    const { messages, chatKey } = window.talk.chat.getState()
    return (await window.talk.download(messages[0]!, chatKey)).size
  })
  expect(size).toBe(100 * 1_048_576)
})

test("files are in the outbox before the first one is sent, and go out in their order after a restart", async ({
  withoutService,
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  await withoutService(async () => {
    await anna.evaluate(async () => {
      const canvas = document.createElement("canvas")
      canvas.width = 3000
      canvas.height = 2000
      canvas.getContext("2d")!.fillRect(0, 0, 1500, 2000)
      const blob = await new Promise<Blob>((resolve) => canvas.toBlob((made) => resolve(made!), "image/png"))
      const files = [window.talk.makeFile("1.zip", 5), window.talk.makeFile("2.zip", 1)]
      // The pictures are made on the page itself, 3000 by 2000, so that preparing them takes some
      // time while the files before them are already in hand.
      for (let i = 0; i < 3; i++) files.push(new File([blob], `${i}.png`, { type: "image/png" }))
      const album = { album: "a", caption: "" }
      for (const [i, file] of files.entries()) {
        // The first two files go out plain, the others as one album: positions 2, 3 and 4 of the
        // list become `album_i` 0, 1 and 2. Nothing is awaited, so all five are picked practically
        // at once.
        window.talk.chat.sendFile(file, i < 2 ? {} : { ...album, album_i: i - 2 }).catch(() => {})
      }
    })
    await anna.waitForFunction(() => window.talk.isSealed())
    // The reload throws away what is in memory only. All five files arrive later, so they must
    // come from what the device has stored.
    await anna.reload()
  })
  await openChat(anna, chatId)
  const all = ["начали", "📎 1.zip", "📎 2.zip", "📷 Фото", "📷 Фото", "📷 Фото"]
  await shows(boris, all, 120_000)
  await shows(anna, all)
  // Without the chat's key nothing can be had from the server: the sender keeps a copy.
  const own = () =>
    anna.evaluate(async () => {
      const files = window.talk.chat.getState().messages.slice(1, 3)
      const sizes = files.map((file) => window.talk.download(file, null).then(({ size }) => size))
      return Promise.all(sizes).catch(() => null)
    })
  await expect.poll(own).toEqual([5 * 1_048_576, 1_048_576])
  // The names end in `.webp` because pictures are converted before sending. The sides are compared
  // as a ratio, 3000 / 2000 = 1.5, which holds even if the picture was made smaller.
  const photos = await boris.evaluate(() =>
    window.talk.chat.getState().messages.flatMap(({ payload, meta }) => {
      return payload.t === "image" ? [{ place: meta.album_i, name: payload.name, wide: payload.w! / payload.h! }] : []
    }),
  )
  expect(photos).toEqual([0, 1, 2].map((i) => ({ place: i, name: `${i}.webp`, wide: 1.5 })))
})

test("without a network the kept history is shown, and what came since joins it", async ({ pair, restartOffline }) => {
  const { anna, boris, chatId } = await pair()
  await say(anna, ...Array.from({ length: 70 }, (_, i) => `${i + 1}`))
  await shows(boris, ["начали", ...Array.from({ length: 70 }, (_, i) => `${i + 1}`)])
  // The kept history holds all 71 messages, more than one page of 60. `loadError` says that the
  // service couldn't be asked, and `hasMore` must stay true, as nobody knows yet what lies before.
  const state = () =>
    boris.evaluate(() => {
      const { messages, loadError, hasMore } = window.talk.chat.getState()
      return { count: messages.length, loadError, hasMore }
    })
  await restartOffline(boris, chatId, async () =>
    expect(await state()).toEqual({ count: 71, loadError: true, hasMore: true }),
  )
  await connected(anna)
  await say(anna, "после")
  await expect.poll(() => lines(boris).then((all) => all.at(-1)), { timeout: 20_000 }).toBe("после")
  // One more when the page came first and the message after it.
  await expect.poll(state).toMatchObject({ loadError: false, hasMore: true })
  const all = ["начали", ...Array.from({ length: 70 }, (_, i) => `${i + 1}`), "после"]
  // How many lines are left after joining depends on what came first, the page or the message. So
  // they are compared with as many from the end of the full list: no gap, no double, right order.
  const shown = await lines(boris)
  expect(shown).toEqual(all.slice(-shown.length))
})

test("what is deleted, edited or has expired is gone, also from this device", async ({ pair, restartOffline }) => {
  const { anna, boris, chatId } = await pair()
  const deleteLast = () =>
    anna.evaluate(() => Promise.all(window.talk.chat.deleteMessages([Number(window.talk.ids().at(-1))])))
  await say(anna, "пароль 1234")
  await shows(boris, ["начали", "пароль 1234"])
  // He has gone back to the list by then.
  await boris.evaluate(() => window.talk.chat.stop())
  await deleteLast()
  await anna.evaluate(() => window.talk.chat.editMessage(window.talk.chat.getState().messages[0]!, "начнём"))
  await restartOffline(boris, chatId, async () => expect(await lines(boris)).toEqual(["начнём"]))
  await connected(boris)
  await deleteLast()
  await shows(boris, [])
  // The time to live is given in seconds: 86,400 is one day. It is set on the service before the
  // message is written.
  await anna.evaluate((id) => window.vm.api(`/api/chats/${id}/ttl`, { method: "PATCH", body: { ttl: 86_400 } }), chatId)
  await say(anna, "ненадолго")
  await shows(boris, ["ненадолго"])
  const id = await boris.evaluate(() => Number(window.talk.ids()[0]))
  // Four Cyrillic letters take two bytes each in UTF-8, so the stored file is 8 bytes long. That
  // is the size asked for after the message has expired.
  await boris.evaluate((id) => window.talk.storeMedia(id, new Blob(["фото"]), "image/webp"), id)
  await boris.evaluate(() => {
    // The page's clock jumps to 1.5 seconds before a full day has passed. The message is a little
    // older than the jump, so it expires within that time, well inside the 5 seconds that are
    // allowed.
    const now = Date.now
    Date.now = () => now() + 86_400_000 - 1500
    // The timer was set for tomorrow: any change of the list sets it anew.
    const { messages } = window.talk.chat.getState()
    return window.talk.chat.react(messages[0]!, "👍")
  })
  await shows(boris, [], 5000)
  // By the server's clock it is there until tomorrow, and this may be the only copy of its file.
  expect(await boris.evaluate(async (id) => (await window.talk.getStoredMedia(id))?.size, id)).toBe(8)
  // The reload brings the real clock back, by which the message would live until tomorrow. It must
  // stay gone, so it has to be removed from the stored history and not merely hidden.
  await restartOffline(boris, chatId, async () => expect(await lines(boris)).toEqual([]))
})

test("what is deleted can't be read in its answers either", async ({ pair, restartOffline }) => {
  const { anna, boris, chatId } = await pair()
  // One entry for each message, with an empty string where nothing is quoted or the quote has no
  // text left. So the length also tells how many messages there are.
  const quotes = (page: Page) =>
    page.evaluate(() => window.talk.chat.getState().messages.map(({ replyTo }) => replyTo?.preview ?? ""))
  await say(anna, "пароль 1234")
  await shows(boris, ["начали", "пароль 1234"])
  await boris.evaluate(() => {
    const { chat } = window.talk
    return chat.sendText("записал", { replyToId: Number(chat.getState().messages[1]!.id) })
  })
  await expect.poll(() => quotes(anna)).toEqual(["", "", "пароль 1234"])
  // He has gone back to the list by then.
  await boris.evaluate(() => window.talk.chat.stop())
  await anna.evaluate(() => Promise.all(window.talk.chat.deleteMessages([Number(window.talk.ids()[1])])))
  // Two entries are left: "начали" and the answer, whose quote is now empty. The answer itself
  // stays.
  await expect.poll(() => quotes(anna)).toEqual(["", ""])
  // The quote is stored along with the answer on Boris's device, where no chat was open during the
  // deletion. Offline it must be empty there too.
  await restartOffline(boris, chatId, async () => {
    expect(await lines(boris)).toEqual(["начали", "записал"])
    expect(await quotes(boris)).toEqual(["", ""])
  })
})

test("what somebody does shows before the service has answered, and is taken back when it refuses", async ({
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  await say(anna, "раз", "два")
  await shows(anna, ["начали", "раз", "два"])
  // Lines, reactions with their counts and the number of pins in one list, so that a single
  // comparison shows whether everything was taken back.
  const state = () =>
    anna.evaluate((id) => {
      const { messages } = window.talk.chat.getState()
      const reactions = messages.flatMap(({ reactions }) => reactions.map(({ emoji, count }) => `${emoji}${count}`))
      return [...window.talk.lines(), ...reactions, `📌${window.vm.chat(id)!.pinned?.length ?? 0}`]
    }, chatId)
  const before = await state()

  let refuse = () => {}
  // The refusal waits behind this promise, which gives the test time to look at the page while
  // none of the changes has been answered.
  const refused = new Promise<void>((resolve) => {
    refuse = resolve
  })
  await anna.route(/\/api\/(messages|chats)\/\d+/, async (route) => {
    // Reading goes on as usual; only what changes something is held and refused.
    if (route.request().method() === "GET") return route.fallback()
    await refused
    await route.fulfill({ status: 403, json: { error: "Нельзя" } })
  })
  await anna.evaluate(() => {
    const { chat } = window.talk
    const [first, second, third] = chat.getState().messages as ServerChatMessage[]
    const deeds = [
      chat.editMessage(first!, "начнём"),
      chat.react(first!, "👍"),
      chat.react(first!, "❤️"),
      ...chat.deleteMessages([second!.id]),
      chat.pinMessage(third!, true),
    ]
    window.deeds = Promise.allSettled(deeds).then((ends) => ends.filter(({ status }) => status === "rejected").length)
  })
  // All five deeds show already: the first text is new, "раз" is gone, one message is pinned. Of
  // the two reactions just the second is there, since a person's new reaction replaces the one
  // before.
  expect(await state()).toEqual(["начнём", "два", "❤️1", "📌1"])
  refuse()
  // Of two quick reactions one answer tells.
  expect(await anna.evaluate(() => window.deeds)).toBe(4)
  expect(await state()).toEqual(before)
  await allRoutesEnd(anna)
  await agree(anna, boris)

  // Where only the answers are lost it stays.
  await anna.evaluate(() => {
    // The listeners are set up before the deeds, because an event that comes earlier than its
    // listener would never be heard and the route would wait for ever.
    const hears = (event: string) => new Promise((heard) => window.vm.app().on(event, heard))
    window.told = Promise.all([hears("message:reactions"), hears("chat:updated")])
  })
  // The answer is broken off only after the page has heard of both changes through the socket.
  // Both requests are started together, so waiting for the two events in each handler doesn't
  // block them.
  await anna.route(/\/(react|pin)$/, async (route) => {
    await route.fetch()
    await anna.evaluate(() => window.told)
    await route.abort()
  })
  await anna.evaluate(() => {
    const { chat } = window.talk
    const [first] = chat.getState().messages as ServerChatMessage[]
    return Promise.allSettled([chat.react(first!, "👍"), chat.pinMessage(first!, true)])
  })
  expect(await state()).toEqual(["начали", "раз", "два", "👍1", "📌1"])
  await allRoutesEnd(anna)

  // The page is closed before the service hears of a deletion.
  await anna.route(/\/messages\/\d+$/, () => {}, { times: 1 })
  // The handler above leaves one request without any answer, and `times: 1` lets later ones
  // through. After the reload the page must remember the deletion by itself and ask again.
  const asked = anna.waitForRequest(/\/messages\/\d+$/)
  await anna.evaluate(() => void window.talk.chat.deleteMessages([Number(window.talk.ids().at(-1))]))
  await asked
  await anna.reload()
  await shows(boris, ["начали", "раз"])
})

test("what is being deleted doesn't show again, holds up no other deletion and goes when the line is back", async ({
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  await say(anna, "раз", "не туда")
  let refuse = () => {}
  const refused = new Promise<void>((resolve) => {
    refuse = resolve
  })
  // One entry for each request in turn: the first deletion is held and then refused, the second
  // loses its connection, and those after that go through normally.
  const answers = [
    (route: Route) => refused.then(() => route.fulfill({ status: 403, json: { error: "Нельзя" } })),
    (route: Route) => route.abort(),
  ]
  await anna.route(/\/messages\/\d+$/, (route) => (answers.shift() ?? ((route) => route.continue()))(route))
  // The index is looked up anew at each call. The first call hits "раз"; that one is hidden then,
  // so the second call hits "не туда".
  const removeSecond = () =>
    anna.evaluate(() => void window.talk.chat.deleteMessages([Number(window.talk.ids()[1])])[0]?.catch(() => {}))
  await removeSecond()
  // Opening the chat again loads the history, in which "раз" still exists. It must stay hidden
  // while its deletion is undecided.
  await openChat(anna, chatId)
  expect(await lines(anna)).toEqual(["начали", "не туда"])
  await removeSecond()
  // The outbox is pushed at each poll. Boris loses "не туда" although the older deletion of "раз"
  // has no answer yet, so one doesn't wait for the other.
  const afterFlush = () => anna.evaluate(() => window.talk.flushOutbox()).then(() => lines(boris))
  await expect.poll(afterFlush).toEqual(["начали", "раз"])
  expect(await lines(anna)).toEqual(["начали"])
  refuse()
  await shows(anna, ["начали", "раз"])
})

test("what is posted to a channel waits as messages do and is published once, also by a service that keeps no send ids", async ({
  person,
}) => {
  const { page: anna } = await person("Анна")
  const channel = await anna.evaluate(
    async () => (await window.vm.api<ChatReply>("/api/channels", { method: "POST", body: { name: "Эфир" } })).chat.id,
  )
  await openChat(anna, channel)
  // While this is true, posts are published but their answers get lost. The page can't tell
  // whether they have arrived.
  let isSilent = true
  await anna.route("**/messages", async (route) => {
    if (route.request().method() === "GET") return route.fallback()
    // The sender's id is cut out of the body, so the service can't recognise a repeated post. The
    // page itself has to find out that its post is already there.
    const { client_id: _, ...body } = route.request().postDataJSON()
    const response = await route.fetch({ postData: JSON.stringify(body) })
    await (isSilent ? route.abort() : route.fulfill({ response }))
  })
  await say(anna, "раз", "два", "раз", "лишнее")
  await anna.evaluate(() => {
    const { chat, ids } = window.talk
    // The last of the four texts is taken back before it went out, and must not turn up later. A
    // poll is queued behind the others and waits like them.
    chat.removeLocal(ids().at(-1)!)
    return chat.sendPoll({ q: "Ещё?", options: ["Да", "Нет"] })
  })
  await anna.reload()
  await openChat(anna, channel)
  // The first "раз" stands there twice: once as published, once as still waiting. The ones behind
  // it haven't been sent, as the first has no answer yet.
  await shows(anna, ["раз", "раз…", "два…", "раз…", "📊 Ещё?…"])
  isSilent = false
  await anna.evaluate(() => window.talk.flushOutbox())
  // The published "раз" must settle the first waiting one and no more. The other "раз" has the
  // same text but is a post of its own, and has to be published too.
  await shows(anna, ["раз", "два", "раз", "📊 Ещё?"])
  await openChat(anna, channel)
  await shows(anna, ["раз", "два", "раз", "📊 Ещё?"])
})

test("reads, reactions, edits and a new key reach the other side", async ({ browser, pair, person }) => {
  const { anna, boris } = await pair()
  await anna.evaluate(() => window.talk.chat.editMessage(window.talk.chat.getState().messages[0]!, "начнём"))
  await shows(boris, ["начнём"])
  await boris.evaluate(() => window.talk.chat.react(window.talk.chat.getState().messages[0]!, "👍"))
  const first = (page: Page) =>
    page.evaluate(() => {
      const { reads, reactions } = window.talk.chat.getState().messages[0]!
      return { reads: reads.length, reactions }
    })
  await expect.poll(() => first(anna)).toEqual({ reads: 1, reactions: [{ emoji: "👍", count: 1, me: false }] })
  // The same reaction a second time takes it away, so the list is empty again while the read mark
  // stays.
  await boris.evaluate(() => window.talk.chat.react(window.talk.chat.getState().messages[0]!, "👍"))
  await expect.poll(() => first(anna)).toEqual({ reads: 1, reactions: [] })

  const [group, annaId, borisId] = await anna.evaluate(async () => {
    const peer = window.vm.app().chats[0]!.peer!
    return [(await window.vm.app().createGroup("Двое", [peer])).id, window.vm.app().user.id, peer.id] as const
  })
  await openChat(anna, group)
  await openChat(boris, group)
  await say(anna, "старый ключ")
  await shows(boris, ["старый ключ"])
  // A third member joins and leaves, upon which the group must get a new key. What is written
  // after that uses version 2 or higher, and Boris has to read texts of both keys.
  const third = await person("Вера")
  await anna.evaluate(([id, user]) => window.vm.app().addMembers(window.vm.chat(id)!, [user]), [
    group,
    third.user,
  ] as const)
  await third.page.waitForFunction((id) => window.vm.chat(id), group)
  await third.page.evaluate((id) => window.vm.app().leaveGroup(window.vm.chat(id)!), group)
  await anna.waitForFunction((id) => (window.vm.chat(id)?.key?.key_version ?? 0) > 1, group)
  await say(anna, "новый ключ")
  await shows(boris, ["старый ключ", "новый ключ"])
  expect(annaId).not.toBe(borisId)

  // She comes back, on a new device that first gets the current key only, with the chat's record.
  await anna.evaluate(([id, user]) => window.vm.app().addMembers(window.vm.chat(id)!, [user]), [
    group,
    third.user,
  ] as const)
  // A new context has empty storage and so stands for another device. Its requests for the list of
  // keys fail, which leaves it with the current key from the chat's record.
  const device = await (await browser.newContext()).newPage()
  await device.route("**/keys", (route) => route.fulfill({ status: 500, json: {} }))
  await enter(device, third)
  await openChat(device, group)
  // The older message can't be opened with that key and shows as locked, not as missing.
  expect((await lines(device))[0]).toBe("🔒 Сообщение")
  await device.unroute("**/keys")
  // The event makes the page connect anew. With a new connection, key versions that were asked for
  // in vain are sought again, and the list opens without a reload.
  await device.evaluate(() => dispatchEvent(new CustomEvent("vm:net-kick", { detail: { dead: true } })))
  await shows(device, ["старый ключ", "новый ключ"])
  await device.context().close()
})

test("a photo arrives with its picture; called off, a file leaves nothing behind", async ({ pair }) => {
  const { anna, boris } = await pair()
  const refused = await anna.evaluate(async () => {
    const canvas = document.createElement("canvas")
    canvas.width = canvas.height = 400
    canvas.getContext("2d")!.fillRect(0, 0, 200, 400)
    const blob = await new Promise<Blob>((resolve) => canvas.toBlob((made) => resolve(made!), "image/png"))
    const photo = new File([blob], "море.png", { type: "image/png" })
    // All at once: they go out in this order.
    await Promise.all([
      window.talk.chat.sendFile(photo, { caption: "море", ephemeral: true }),
      window.talk.chat.sendFile(photo, { once: "image", album: "", caption: "тайна" }),
    ])
    // The bytes are no picture whatever the type says, so sending must fail while it is being
    // prepared. The failed line is then removed, so that it doesn't appear in the list.
    const unknown = new File(["?"], "тайна.heic", { type: "image/heic" })
    const refusal = await window.talk.chat.sendFile(unknown, { once: "image" }).catch(({ message }) => message)
    window.talk.chat.removeLocal(window.talk.ids().at(-1)!)
    return refusal
  })
  expect(refused).toBe("Не удалось открыть картинку")
  await shows(boris, ["начали", "📷 море", "📷 Фото · один просмотр"])
  const payloads = await boris.evaluate(() => window.talk.chat.getState().messages.map(({ payload }) => payload))
  expect(payloads[1]).toMatchObject({ t: "image", w: 400, h: 400, thumb: expect.stringContaining("data:image/jpeg") })
  // A picture for one viewing carries no thumbnail; it would show the content before the picture
  // is opened and after it is gone.
  expect(payloads[2]).toMatchObject({ once: true, thumb: undefined })

  const outcome = await anna.evaluate(async () => {
    const sending = window.talk.chat.sendFile(window.talk.makeFile("не то.zip", 30))
    // The code is taken on the page and returned as a plain string, and the handler is attached
    // before the upload is called off.
    const failed = sending.then(
      () => "",
      (error) => error.code,
    )
    // The 30 MiB leave enough time to stop the upload on its way, once a good third of it is done.
    await new Promise<void>((resolve) => {
      window.talk.chat.subscribe(({ progress }) => {
        if ((progress ?? 0) > 0.35) resolve()
      })
    })
    window.talk.chat.cancelUploads()
    return failed
  })
  expect(outcome).toBe("CANCELLED")
  await shows(anna, ["начали", "📷 море", "📷 Фото · один просмотр"])
  // A file that was called off must not be left in the outbox. Pushing it once more would bring
  // that to light as a difference between the two lists.
  await anna.evaluate(() => window.talk.flushOutbox())
  await agree(anna, boris)
})

test("the sender's device keeps a file whose answer was lost; one that was given up meanwhile never arrives", async ({
  withoutService,
  pair,
}) => {
  const { anna, boris, chatId } = await pair()
  const send = (name: string, mb: number) =>
    anna.evaluate(([name, mb]) => window.talk.chat.sendFile(window.talk.makeFile(name, mb)).catch(() => {}), [
      name,
      mb,
    ] as const)
  await loseAnswers(anna)
  await anna.evaluate(() => window.vm.store.stop())
  await send("смета.zip", 1)
  await shows(boris, ["начали", "📎 смета.zip"])
  await anna.reload()
  await openChat(anna, chatId)
  // After the reload the message is shown with its file from the device, although Boris has long
  // had it: the answer was lost and the page still counts it as unsent.
  const shown = () => anna.evaluate(() => window.talk.chat.getState().messages.at(-1)!.localBlob?.size)
  await expect.poll(shown).toBe(1_048_576)
  await allRoutesEnd(anna)
  // Without the chat's key nothing can be had from the server.
  const kept = () =>
    anna.evaluate(() => {
      const message = window.talk.chat.getState().messages.at(-1)!
      return window.talk.download(message, null).then(
        ({ size }) => size,
        () => 0,
      )
    })
  await expect.poll(kept).toBe(1_048_576)

  // The first slice of the upload is held at the route, so that the file is given up right in the
  // middle of being sent.
  let slices = 0
  let letGo = () => {}
  const held = new Promise<void>((resolve) => {
    letGo = resolve
  })
  await anna.route("**/api/uploads/*", async (route) => {
    slices++
    await held
    // Called off meanwhile.
    await route.continue().catch(() => {})
  })
  // Only now: its upload begins as soon as the connection is back.
  await withoutService(() => send("черновик.zip", 6))
  await expect.poll(() => slices, { timeout: 60_000 }).toBe(1)
  await anna.evaluate(() => window.talk.chat.removeLocal(window.talk.ids().at(-1)!))
  letGo()
  // Sending and removing happen in one call, with nothing in between. A text that is taken back
  // that quickly must not arrive either.
  await anna.evaluate(() => {
    const sending = window.talk.chat.sendText("передумала").catch(() => {})
    window.talk.chat.removeLocal(window.talk.ids().at(-1)!)
    return sending
  })
  await say(anna, "после")
  // A file or text that comes late would be missed by a poll that succeeds at once, so it gets
  // half a second to show up.
  await anna.waitForTimeout(500)
  for (const page of [anna, boris]) await shows(page, ["начали", "📎 смета.zip", "после"])
})
