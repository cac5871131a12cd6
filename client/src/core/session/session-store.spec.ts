/*
 * Runs the session store end to end: browser pages of several people talk to a test service
 * through two mirrors, and the tests act and look through `window.vm` inside the pages. The usual
 * step is that one side writes and the other polls until the text is its last one. To test races,
 * an answer is held back while socket events overtake it. To test breaks, mirrors or the service
 * go down, sockets are dropped, or the page gets the window events of a changed network. The
 * checks then ask that the state has caught up, with nothing lost, doubled or undone.
 */
import type { ChatReply } from "@contract/chat.ts"
import type { Message, MessagesReply } from "@contract/message.ts"
import type { Page, Route } from "playwright/test"
import { test as base, connected, enter, expect, openTab, type Person } from "../../../../tests/harness/page.ts"
import { newPerson } from "../../../../tests/harness/people.ts"

interface Pair {
  anna: Person
  boris: Person
  chatId: number
  first: Message
}

const test = base.extend<{ pair: () => Promise<Pair> }>({
  /** Two people with a chat: the other side gets it with the first message. */
  pair: ({ person }, use) =>
    use(async () => {
      const [anna, boris] = await Promise.all([person("Анна"), person("Борис")])
      // The function runs in the page and can't see the variables of the test, so the other user
      // goes in as an argument and only the id comes back.
      const chatId = await anna.page.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, boris.user)
      const first = await write(anna.page, chatId, "Привет, Борис")
      // Without this wait a test could ask Boris's page for a chat that it doesn't have yet.
      await reads(boris.page, chatId, "Привет, Борис")
      return { anna, boris, chatId, first }
    }),
})
// With two mirrors a test can take one down and the store still has another to turn to.
test.use({ screens: "none", mirrorCount: 2 })

const write = (page: Page, chatId: number, text: string) =>
  page.evaluate(([id, text]) => window.vm.write(id, text), [chatId, text] as const)
/**
 * The text comes over the network in its own time, so the page is asked again and again until the
 * last text is exactly this one.
 */
const reads = (page: Page, chatId: number, text: string) =>
  expect.poll(() => page.evaluate((id) => window.vm.lastText(id), chatId)).toBe(text)

type Answer = Parameters<Route["fulfill"]>[0]

/** Keeps the answers to a request back until `release` is called. `asked` settles when the first one is there. */
async function hold(
  page: Page,
  path: string,
  answer: (route: Route) => Promise<Answer> = async (route) => ({ response: await route.fetch() }),
) {
  // A promise runs its executor at once, so the real functions have replaced these empty ones long
  // before they are called or returned.
  let release = () => {}
  const released = new Promise<void>((resolve) => {
    release = resolve
  })
  let isAsked = () => {}
  const asked = new Promise<void>((resolve) => {
    isAsked = resolve
  })
  await page.route(path, async (route) => {
    // The answer is made before the wait, so it shows the server as it was when the request came.
    // What happens until the release makes it stale, which is the point of holding it. Fetched
    // after the wait, it would already contain the news.
    const held = await answer(route)
    isAsked()
    // Once released, the promise stays settled, so later requests to the same path pass without a
    // wait.
    await released
    await route.fulfill(held)
  })
  return { asked, release }
}

test("two people in two browsers exchange a sealed message", async ({ pair }) => {
  const { anna, boris, chatId, first } = await pair()
  // What `write` gives back is the message in its sealed form, so the plain word must not occur in
  // it.
  expect(first.content).not.toContain("Привет")
  expect(await boris.page.evaluate((id) => window.vm.chat(id)?.unread, chatId)).toBe(1)
  // Boris's page confirms a message from somebody else as soon as the socket brings it, and that
  // moves `delivered_id` in Anna's chat to this message.
  await anna.page.waitForFunction(([id, last]) => window.vm.chat(id!)?.delivered_id === last, [chatId, first.id])

  await write(boris.page, chatId, "Здравствуй, Анна")
  await reads(anna.page, chatId, "Здравствуй, Анна")

  // Answered before it is marked as read, and both in another tab.
  const tab = await openTab(boris.page)
  await connected(tab)
  await tab.evaluate(async (id) => {
    const { id: up_to_message_id } = await window.vm.write(id, "ответ")
    // The mark goes up to the id of the answer, which is later than Anna's message and so covers
    // it.
    await window.vm.api(`/api/chats/${id}/read`, { method: "POST", body: { up_to_message_id } })
  }, chatId)
  // The first tab has neither answered nor read, so its count can fall from 1 to 0 only by what it
  // learns from outside.
  await boris.page.waitForFunction((id) => window.vm.chat(id)?.unread === 0, chatId)
})

test("the list is there before the network, and catches up when the service is back", async ({ pair, service }) => {
  const { anna, boris, chatId } = await pair()
  // The reload below finds no service, so the chat must be in the stored list before the service
  // stops.
  await boris.page.waitForFunction((id) => localStorage.getItem("vm_chats_cache")?.includes(`"id":${id}`), chatId)

  await service.stop()
  await boris.page.reload()
  // Nothing answers at this moment, so a ready store with this chat can only come from what the
  // device has kept.
  expect(await boris.page.evaluate(() => window.vm.first)).toEqual({ ready: true, chats: [chatId] })
  await service.startAgain()
  await connected(anna.page)
  await write(anna.page, chatId, "Ты здесь?")
  await reads(boris.page, chatId, "Ты здесь?")
  // A service that can't be reached is no reason to sign out: there is neither a boot error nor a
  // logout.
  expect(await boris.page.evaluate(() => [window.vm.app().bootError, window.vm.logouts])).toEqual(["", []])
})

test("a dead mirror is left for the other one, with every subscription and call event", async ({ mirrors, pair }) => {
  const { anna, boris, chatId } = await pair()
  const sent: string[] = []
  // This event comes only for sockets opened from now on, so the frames recorded are those sent
  // after the break.
  anna.page.on("websocket", (socket) => socket.on("framesent", ({ payload }) => sent.push(String(payload))))
  const base = await anna.page.evaluate(() => window.vm.base())
  const used = mirrors.find(({ origin }) => origin === base)!
  // In the page itself: the break may be over before a look from here.
  const broken = await anna.page.evaluateHandle(() => ({
    hungUp: new Promise<void>((done) => {
      // The promise sits inside an object, because evaluateHandle would wait for a bare one, and
      // the mirror would never be taken down.
      const off = window.vm.store.subscribe(({ connected, emit }) => {
        if (connected) return
        // Unsubscribing first keeps a further change of the store from sending a second hangup.
        off()
        emit("call:hangup", { to_user_id: 1 })
        done()
      })
    }),
  }))
  await used.down()
  await broken.evaluate(({ hungUp }) => hungUp)
  await connected(anna.page)
  await used.up()
  const { id } = await write(boris.page, chatId, "на связи?")
  // The page's listener was set before the break, so hearing this message shows that it works on
  // the new connection too.
  await anna.page.waitForFunction((id) => window.vm.heard.includes(id), id)
  // The hangup was emitted while there was no connection. It must be kept until the new socket
  // opens and then go out once, not be lost or repeated.
  expect(sent.filter((frame) => frame.includes("call:hangup"))).toHaveLength(1)
})

test("after a long sleep a connection that died unnoticed is replaced", async ({ mirrors, pair }) => {
  const { anna, boris, chatId } = await pair()
  const sockets: string[] = []
  const requests: string[] = []
  anna.page.on("websocket", (socket) => sockets.push(socket.url()))
  anna.page.on("request", (request) => requests.push(request.url()))
  const show = (hidden: boolean, laterMs = 0) =>
    anna.page.evaluate(
      ([hidden, laterMs]) => {
        // Each call wraps the clock left by the call before, so the shifts add up: 0 and then 31
        // 000 ms put the page 31 seconds ahead. A reload brings the real clock back.
        const now = Date.now
        Date.now = () => now() + laterMs
        // It must be configurable, since the next call defines the property again with the other
        // value, which would throw otherwise.
        Object.defineProperty(document, "hidden", { value: hidden, configurable: true })
        document.dispatchEvent(new Event("visibilitychange"))
      },
      [hidden, laterMs] as const,
    )

  await show(true)
  await show(false, 31_000)
  await anna.page.evaluate(() => window.vm.app().request("ice:get", null))
  // The connection still lives here, so 31 seconds of sleep alone must not lead to a new socket.
  expect(sockets).toEqual([])
  // Who isn't staff has been asked about at the start.
  expect(requests.filter((url) => url.includes("/api/team"))).toEqual([])

  await anna.page.reload()
  await connected(anna.page)
  await anna.page.waitForLoadState("networkidle")
  // The reload has opened a socket of its own. It is taken off the list, so that the count at the
  // end covers only what the waking page opens.
  sockets.length = 0
  await show(true)
  // The mirrors freeze while the page is hidden, and the message is written after that, so the old
  // connection can't bring it.
  for (const mirror of mirrors) mirror.freeze()
  await write(boris.page, chatId, "просыпайся")
  await show(false, 31_000)
  await reads(anna.page, chatId, "просыпайся")
  expect(sockets).toHaveLength(1)
})

test("a connection that hangs while it opens is given up for another one", async ({ mirrors, pair }) => {
  const { anna, boris, chatId } = await pair()
  const base = await anna.page.evaluate(() => window.vm.base())
  // Set before the kick, so that the connection attempt which follows is the one that hangs.
  mirrors.find(({ origin }) => origin === base)?.freezeNext()
  await anna.page.evaluate(() => dispatchEvent(new CustomEvent("vm:net-kick", { detail: { dead: true } })))
  await write(boris.page, chatId, "Ты где?")
  await reads(anna.page, chatId, "Ты где?")
})

test("a change of the network renews the connection once, and only when there was one", async ({ person }) => {
  const { page } = await person("Анна")
  let opened = 0
  page.on("websocket", () => opened++)
  /** Returns whether the connection stands right after the event, so many seconds from now. */
  const standsAfter = (name: string, detail?: object, seconds = 0) =>
    page.evaluate(
      ([name, detail, seconds]) => {
        // The time is fixed at one moment, and each later call counts from the moment fixed
        // before. If the first call stands at T, the kicks for wifi, cellular and cellular come at
        // T, T + 2 s and T + 3 s.
        const now = Date.now() + seconds * 1000
        Date.now = () => now
        window.dispatchEvent(new CustomEvent(name, { detail }))
        // Read in the same task as the event, before a new socket could open, so false means that
        // the handler itself has dropped the connection.
        return window.vm.app().connected
      },
      [name, detail, seconds] as const,
    )
  expect(await standsAfter("online")).toBe(true)
  expect(await standsAfter("vm:net-kick", { type: "none" })).toBe(true)
  expect(await standsAfter("vm:net-kick", { type: "wifi" })).toBe(false)
  await connected(page)
  // Two seconds after the renewal a further kick is ignored; the last line shows that at three
  // seconds one works again.
  expect(await standsAfter("vm:net-kick", { type: "cellular" }, 2)).toBe(true)
  // Of the four events so far only the kick for wifi has opened a socket.
  expect(opened).toBe(1)
  expect(await standsAfter("vm:net-kick", { type: "cellular" }, 1)).toBe(false)
})

test("a closed connection comes back with a new token, and ends a session that is over", async ({
  mirrors,
  pair,
  service,
}) => {
  const { anna, boris, chatId } = await pair()
  // The clock moves before the sockets drop, so the token that the page holds is 16 minutes older
  // for the service when the page comes back.
  await service.tell("clock", { advance_ms: 16 * 60_000 })
  await service.tell("drop-sockets", {})
  await write(boris.page, chatId, "снова тут")
  await reads(anna.page, chatId, "снова тут")

  const refresh_token = await boris.page.evaluate(() => localStorage.getItem("vm_refresh"))
  for (const mirror of mirrors) await mirror.down()
  // This goes straight to the service while both mirrors are down, so Boris's page can't hear of
  // the end as it happens and has to find out when it connects again.
  await fetch(`${service.origin}/api/auth/logout`, {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ refresh_token }),
  })
  for (const mirror of mirrors) await mirror.up()
  await boris.page.waitForFunction(() => window.vm.logouts.length > 0)
  // Half a second more gives a second logout the time to show up. The list must hold a single
  // entry, and that one without a reason.
  await boris.page.waitForTimeout(500)
  expect(await boris.page.evaluate(() => window.vm.logouts)).toEqual([undefined])
})

test("a stopped session is offline to the others, and can be started again", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  const online = (on: boolean) =>
    boris.page.waitForFunction(([id, on]) => window.vm.chat(id)?.peer?.online === on, [chatId, on] as const)
  await online(true)
  await anna.page.evaluate(() => window.vm.store.stop())
  await online(false)
  // All three calls run in one task, so the first start is stopped before its connection can open.
  // It must leave nothing behind that works alongside the second one.
  await anna.page.evaluate(() => {
    window.vm.store.start()
    window.vm.store.stop()
    window.vm.store.start()
  })
  await online(true)
  const { id } = await write(boris.page, chatId, "один раз")
  await anna.page.waitForFunction((id) => window.vm.heard.includes(id), id)
  // A listener or connection left over from the first start would put the same id on the list
  // twice.
  expect(await anna.page.evaluate((id) => window.vm.heard.filter((heardId) => heardId === id).length, id)).toBe(1)
})

test("a list on its way doesn't undo what the socket told meanwhile", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  const makeGroup = (name: string) =>
    boris.page.evaluate(async ([name, user]) => (await window.vm.app().createGroup(name, [user])).id, [
      name,
      anna.user,
    ] as const)
  const has = (id: number) => anna.page.waitForFunction((id) => window.vm.chat(id), id)
  const doomed = await makeGroup("Ненадолго")
  // Anna must know the group before her list is fetched, or its removal would test nothing.
  await has(doomed)

  const { asked, release } = await hold(anna.page, "**/api/chats")
  const loading = anna.page.evaluate(() => window.vm.app().loadChats())
  // The list has been fetched by now. It still contains the doomed group, lacks the new one and
  // has the old last message, and all three change before it is released.
  await asked
  await write(boris.page, chatId, "новое")
  await reads(anna.page, chatId, "новое")
  const young = await makeGroup("Новая")
  await has(young)
  await boris.page.evaluate((id) => window.vm.app().destroyGroup(window.vm.chat(id)!), doomed)
  await anna.page.waitForFunction((id) => !window.vm.chat(id), doomed)
  release()
  await loading

  // Taken as it is, the late list would bring the destroyed group back and lose the new one.
  expect(await anna.page.evaluate(() => window.vm.app().chats.map(({ id }) => id))).toEqual([chatId, young])
  await reads(anna.page, chatId, "новое")
})

test("the answer to a change doesn't hide a message that was quicker", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  const { asked, release } = await hold(boris.page, "**/pin")
  const pinning = boris.page.evaluate((id) => window.vm.app().pinChat(window.vm.chat(id)!, true), chatId)
  await asked
  await write(anna.page, chatId, "посмотри")
  await reads(boris.page, chatId, "посмотри")
  release()
  await pinning
  await reads(boris.page, chatId, "посмотри")
  const chat = await boris.page.evaluate((id) => window.vm.chat(id), chatId)
  // The held answer was made when one message was unread. It must add the pin without setting the
  // count back from 2 to 1.
  expect(chat).toMatchObject({ unread: 2, pinned_at: expect.any(String) })
})

test("the answer to a change doesn't undo what another device or person did meanwhile", async ({ pair, service }) => {
  const { anna, boris, chatId } = await pair()
  const pin = await hold(boris.page, "**/pin")
  const pinning = boris.page.evaluate((id) => window.vm.app().pinChat(window.vm.chat(id)!, true), chatId)
  await pin.asked
  // As another device does it: what this one sends itself, it isn't told.
  const archived = await boris.page.evaluate(
    (id) => window.vm.api<ChatReply>(`/api/chats/${id}/archive`, { method: "POST", body: { on: true } }),
    chatId,
  )
  // The payload is the chat as the archive request returned it, so the page gets the same news
  // that another device's change would bring.
  await service.tell("emit", { user_id: boris.user.id, event: "chat:updated", payload: archived.chat })
  await boris.page.waitForFunction((id) => window.vm.chat(id)?.archived, chatId)
  pin.release()
  await pinning
  // The answer to the pin was made before the chat was archived, so it still says otherwise and
  // must not win.
  expect(await boris.page.evaluate((id) => window.vm.chat(id), chatId)).toMatchObject({ archived: true })

  // This pattern has no wildcard after the id, so requests to longer paths such as the messages of
  // the chat aren't held.
  const remove = await hold(boris.page, `**/api/chats/${chatId}`)
  const removing = boris.page.evaluate((id) => window.vm.app().deleteChat(window.vm.chat(id)!), chatId)
  // The service has already handled the deletion when this settles. Anna's message comes after it
  // and brings the chat back, so the late answer must not remove it again.
  await remove.asked
  await write(anna.page, chatId, "подожди")
  await reads(boris.page, chatId, "подожди")
  remove.release()
  await removing
  await reads(boris.page, chatId, "подожди")
})

test("a name changed on another device is the name here, also for one that had no network", async ({
  mirrors,
  pair,
  service,
}) => {
  const { boris } = await pair()
  // The request is made from the test with Boris's token, so his page doesn't know that anything
  // was changed.
  const rename = (display_name: string) =>
    fetch(`${service.origin}/api/me`, {
      method: "PATCH",
      headers: { Authorization: `Bearer ${boris.tokens.access_token}`, "Content-Type": "application/json" },
      body: JSON.stringify({ display_name }),
    })
  const isCalled = (name: string) =>
    expect.poll(() => boris.page.evaluate(() => window.vm.app().user.display_name)).toBe(name)
  await rename("Борис Ли")
  await isCalled("Борис Ли")
  for (const mirror of mirrors) await mirror.down()
  // The page must have noticed the break before the second rename, so that the new name can't
  // reach it over the old socket.
  await boris.page.waitForFunction(() => !window.vm.app().connected)
  await rename("Борис Лин")
  // The service is only just coming up.
  const busy = { status: 502, headers: { "Access-Control-Allow-Origin": "*" } }
  // Only the first request for the list fails. The name changed during the break comes with the
  // chats, so the store has to ask once more to learn it.
  await boris.page.route("**/api/chats", (route) => route.fulfill(busy), { times: 1 })
  for (const mirror of mirrors) await mirror.up()
  await isCalled("Борис Лин")
})

test("the staff counters follow what changes while they are asked for", async ({ person, service }) => {
  const { page, user } = await person("Анна")
  let total = 0
  // These answers don't come from the service, so they bring the CORS header themselves. Without
  // it a page of another origin would see a failed request and no body.
  const headers = { "Access-Control-Allow-Origin": "*" }
  // Each request counts one up, so the total tells which request an answer belongs to: the held
  // one says 1.
  const { asked, release } = await hold(page, "**/api/team/alerts", async () => ({ headers, json: { total: ++total } }))
  await page.reload()
  await connected(page)
  await asked
  // The -1 shows the test that the event has reached the page while the first answer is still
  // held.
  await page.evaluate(() => window.vm.app().on("team:changed", () => window.vm.heard.push(-1)))
  await service.tell("emit", { user_id: user.id, event: "team:changed", payload: {} })
  await page.waitForFunction(() => window.vm.heard.includes(-1))
  release()
  // A total of 2 can only come from a second request, made because of the event. The held 1 must
  // not stay as the last word.
  await page.waitForFunction(() => window.vm.app().teamAlerts?.total === 2)
})

test("two who open a chat at the same moment get the same one, with one key", async ({ person }) => {
  const [anna, boris] = await Promise.all([person("Анна"), person("Борис")])
  const open = ({ page }: typeof anna, { user }: typeof anna) =>
    page.evaluate(async (user) => (await window.vm.app().createDirect(user)).id, user)
  // Both calls are under way at once, so each side may begin a chat before it knows of the
  // other's.
  const [chatId, other] = await Promise.all([open(anna, boris), open(boris, anna)])
  expect(other).toBe(chatId)
  // One message each way shows that both pages can open what the other has sealed, which two
  // different keys would not allow.
  await write(anna.page, chatId, "это я")
  await reads(boris.page, chatId, "это я")
  await write(boris.page, chatId, "и я")
  await reads(anna.page, chatId, "и я")
})

test("a live location goes on after a restart, until it is stopped", async ({ pair }) => {
  const { anna, boris, chatId } = await pair()
  await anna.page.context().grantPermissions(["geolocation"])
  await anna.page.context().setGeolocation({ latitude: 55.5, longitude: 37.25, accuracy: 9 })
  const tab = await openTab(anna.page)
  await connected(tab)
  const id = await anna.page.evaluate(async (chatId) => {
    const { id, meta } = await window.vm.write(chatId, "я тут", { live: { minutes: 15 } })
    // Sharing starts in the page that wrote the message, with the id and the end time that the
    // sent message carries.
    window.vm.startLiveLocation(chatId, id, meta.live!.until!)
    return id
  }, chatId)
  // It would go on there, should this tab be closed.
  await tab.waitForFunction((id) => window.vm.isSharingLiveHere(id), id)
  // The other tab would take over, so it goes first. After that only the reloaded page itself can
  // carry the sharing on.
  await tab.close()
  await anna.page.reload()
  await boris.page.waitForFunction(() => window.vm.places.length > 0)
  // These are the values given to the browser above, so the place has gone the whole way from
  // Anna's page to Boris's.
  expect(await boris.page.evaluate(() => window.vm.lastPlace())).toMatchObject({ lat: 55.5, lon: 37.25, acc: 9 })

  const shares = () => anna.page.evaluate((id) => window.vm.isSharingLiveHere(id), id)
  await expect.poll(shares).toBe(true)
  // The kick, the stop and the look share one task, so no new connection can open in between. The
  // false that comes back proves that the stop was made offline.
  const wasConnected = await anna.page.evaluate((id) => {
    window.dispatchEvent(new CustomEvent("vm:net-kick", { detail: { dead: true } }))
    window.vm.stopLiveLocation(id)
    return window.vm.app().connected
  }, id)
  expect([wasConnected, await shares()]).toEqual([false, false])
  // Without a connection the others were told later, by the page as it was started anew.
  await anna.page.reload()
  const path = `/api/chats/${chatId}/messages`
  const isOver = async () =>
    (await boris.page.evaluate((path) => window.vm.api<MessagesReply>(path), path)).messages.at(-1)?.meta.live?.stopped
  // Boris's page asks the service directly, so this waits until the stop has arrived there, not
  // merely in Anna's page.
  await expect.poll(isOver).toBe(true)
  await connected(anna.page)
  expect(await shares()).toBe(false)
})

test("the session ends once, from here and from elsewhere", async ({ pair, service }) => {
  const { anna, boris } = await pair()
  const ended = (page: Page) =>
    page.evaluate(() => ({ logouts: window.vm.logouts, left: localStorage.getItem("vm_refresh") }))

  // Two logouts at once must end in a single entry, and the refresh token must be gone from the
  // storage.
  await anna.page.evaluate(() => Promise.all([window.vm.app().logout(), window.vm.app().logout()]))
  expect(await ended(anna.page)).toEqual({ logouts: [undefined], left: null })

  const end = { user_id: boris.user.id, event: "session:terminated", payload: {} }
  await Promise.all([service.tell("emit", end), service.tell("emit", end)])
  await boris.page.waitForFunction(() => window.vm.logouts.length > 0)
  // The payload names no reason, so the default text of the session event stands here, and once
  // although the event was sent twice.
  expect(await ended(boris.page)).toEqual({ logouts: ["Сеанс завершён с другого устройства"], left: null })
})

test("a tab that hears of its end late leaves alone who has signed in since", async ({ person, service }) => {
  const { page, user } = await person("Анна")
  const late = await openTab(page)
  await connected(late)
  const next = await newPerson(service.origin)
  // Both tabs share one storage, so the new person's session now lies where the late tab's own
  // used to be.
  await enter(page, next)
  await connected(page)
  await page.evaluate(() => localStorage.setItem("vm_draft_1", "Не забыть"))

  // The wait begins before the event is sent, or a quick restart could be over before anyone
  // listens for it.
  const restarted = late.waitForEvent("load")
  await service.tell("emit", { user_id: user.id, event: "session:terminated", payload: {} })
  await restarted
  await connected(late)
  const seen = () => [window.vm.app().user.id, window.vm.logouts, localStorage.getItem("vm_draft_1")]
  // The late tab must come up as the new person, with no logout recorded in either tab and the
  // draft untouched. Clearing the shared storage at its end would have taken both the session and
  // the draft.
  for (const tab of [page, late]) expect(await tab.evaluate(seen)).toEqual([next.user.id, [], "Не забыть"])
})

test("a device without its keys is signed out with the reason", async ({ person }) => {
  const { page } = await person("Анна")
  await page.evaluate(() => window.vm.loseKeys())
  await page.reload()
  await page.waitForFunction(() => window.vm.logouts.length > 0)
  expect(await page.evaluate(() => window.vm.logouts)).toEqual([
    "Ключи шифрования на этом устройстве не найдены. Войдите заново.",
  ])
})

test("a group gets a new key when somebody leaves, and lets newcomers in by its link", async ({ person }) => {
  const [anna, boris, clara, dan] = await Promise.all([person("Анна"), person("Борис"), person("Клара"), person("Дан")])
  const groupId = await anna.page.evaluate(
    async (users) => (await window.vm.app().createGroup("Поход", users)).id,
    [boris.user, clara.user],
  )
  await write(anna.page, groupId, "старое")
  await reads(clara.page, groupId, "старое")
  await clara.page.evaluate((id) => window.vm.app().leaveGroup(window.vm.chat(id)!), groupId)
  await boris.page.waitForFunction((id) => window.vm.chat(id)?.members?.length === 2, groupId)
  // Boris must hold the second key before he writes, or his message could still go out under
  // version 1, which Clara has.
  await expect.poll(() => boris.page.evaluate((id) => window.vm.keyVersion(id), groupId)).toBe(2)
  const { key_version } = await write(boris.page, groupId, "без Клары")
  expect(key_version).toBe(2)
  await reads(anna.page, groupId, "без Клары")

  const invite = await anna.page.evaluate(async (id) => {
    const post = (path: string, body: object, method = "POST") =>
      window.vm.api<{ chat: { invite_code: string } }>(`/api/groups/${id}${path}`, { method, body })
    // Joining is opened before the invite is made, so that those who use it need nobody's
    // approval.
    await post("", { auto_join: true }, "PATCH")
    return (await post("/invite", { action: "create" })).chat.invite_code
  }, groupId)
  for (const { page } of [clara, dan]) {
    await page.evaluate(
      ([id, invite]) => window.vm.api(`/api/groups/${id}/join`, { method: "POST", body: { invite } }),
      [groupId, invite] as const,
    )
    await page.waitForFunction((id) => window.vm.chat(id), groupId)
  }
  await write(anna.page, groupId, "с возвращением")
  // The key was renewed while Clara was away, so reading this shows that she was given the current
  // one after coming back.
  await reads(clara.page, groupId, "с возвращением")
})

test("a key that can't be renewed now isn't tried again with every message", async ({ person }) => {
  const [anna, clara] = await Promise.all([person("Анна"), person("Клара")])
  const groupId = await anna.page.evaluate(
    async (user) => (await window.vm.app().createGroup("Поход", [user])).id,
    clara.user,
  )
  await clara.page.waitForFunction((id) => window.vm.chat(id), groupId)
  let tries = 0
  // Every attempt to store new keys fails from here on, and the counter tells how many were made.
  await anna.page.route("**/api/groups/*/keys", (route) => {
    tries++
    return route.fulfill({ status: 500, headers: { "Access-Control-Allow-Origin": "*" }, body: "{}" })
  })
  await clara.page.evaluate((id) => window.vm.app().leaveGroup(window.vm.chat(id)!), groupId)
  // Clara's leaving makes Anna's page try once. Waiting for it here keeps that attempt from being
  // mixed up with those the messages could cause.
  await expect.poll(() => tries).toBe(1)
  for (const text of ["раз", "два", "три"]) {
    await write(anna.page, groupId, text)
    // The messages still go through, although the key couldn't be renewed.
    await reads(anna.page, groupId, text)
  }
  // Three messages have followed the failure, and a retry with each would make the count 4.
  expect(tries).toBe(1)
})
