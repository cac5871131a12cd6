/*
 * Runs live broadcasts and paid privates from end to end, through the sockets and routes that
 * clients use. goLive sets up a channel with Ann on air and Bob watching, and askPrivate builds on
 * it with a request for a private. One app and one clock serve all the tests, so each test makes
 * its own people and channel. Reading hears() also empties it, and several tests call it just to
 * drop what came before the step they look at.
 */
import { afterAll, expect, test } from "vitest"
import type { LiveData, LivePrivate } from "../../contract/broadcasts.ts"
import type { ChatReply } from "../../contract/chat.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { balanceOf, MILLION } from "../people/balances.ts"
import { chatStore } from "./chat-store.ts"

const { app, person, close } = await openTestApp()
afterAll(close)

const HEAD = [0x1a, 0x45, 0xdf, 0xa3, 1]
const CLUSTER = [0x1f, 0x43, 0xb6, 0x75]
const TYPE = "video/webm;codecs=vp8,opus"

/**
 * Bob joins before any slice was sent, so he has nothing to catch up on and hears the stream from
 * its first slice. The price goes straight into the stored channel, in whole units, without a
 * route.
 */
async function goLive(private_price = 0) {
  const [ann, bob] = [person(`ann${app.state.nextId("t")}`), person(`bob${app.state.nextId("t")}`)]
  const { chat } = await ann.call<ChatReply>("POST", "/api/channels", { name: "Эфир", is_public: true })
  chatStore(app).chats.get(chat.id)!.channel!.private_price = private_price
  await bob.call("POST", `/api/channels/${chat.id}/join`, {})
  const live = { chat_id: chat.id }
  await ann.emit("live:start", { ...live, kind: "video", mime: TYPE })
  await bob.emit("live:join", live)
  return { ann, bob, live }
}

/**
 * Bytes become plain arrays, so that toEqual can compare them with the lists written in the tests.
 * As hears() empties itself, each call gives just the slices since the last one.
 */
const pictures = (who: Person) =>
  who
    .hears()
    .filter(({ event }) => event === "live:data")
    .map(({ payload }) => payload as LiveData)
    .map(({ init, fresh, data }) => ({
      init: init && [...(init as Uint8Array)],
      fresh,
      data: [...(data as Uint8Array)],
    }))

test("whoever comes late gets the header and whole clusters, however the slices are cut", async () => {
  const { ann, bob, live } = await goLive()
  const send = (data: number[]) => ann.emit("live:chunk", { ...live, data: Buffer.from(data) })
  // It begins with the right byte but differs in the second, so the run drops it as a late slice,
  // and Bob's list below starts with the next one.
  await send([0x1a, 9, 9, 9])
  // Five bytes of header and the cluster mark, with the mark itself cut in two: its halves meet
  // only in the joined slices.
  for (const data of [[0x1a], [...HEAD.slice(1), 0x1f, 0x43], [0xb6, 0x75, 1]]) await send(data)
  expect(pictures(bob).map(({ fresh, data }) => [fresh, data.length])).toEqual([
    [true, 1],
    [undefined, 6],
    [undefined, 3],
  ])
  // These make nine slices in all. The run drops the oldest down to five, those of 3 to 7, so a
  // late viewer's data starts at the mark inside slice 3, without the 3 before it.
  for (const n of [2, 3, 4, 5, 6, 7]) await send([n, ...CLUSTER, n])
  bob.hears()
  await bob.emit("live:join", live)
  const [first] = pictures(bob)
  expect(first).toMatchObject({ init: HEAD })
  expect(first!.data.slice(0, 5)).toEqual([...CLUSTER, 3])
})

test("a host's other tab takes over: the first one hears of it, and spoils nothing", async () => {
  const { ann, bob, live } = await goLive()
  const tab = ann.openSocket()
  ann.hears()
  await ann.emit("live:start", { ...live, kind: "video", mime: TYPE }, tab)
  expect(ann.hears()).toContainEqual({ event: "live:ended", payload: live })
  bob.hears()
  // The first tab has the same session but is no longer the host's socket, so its slice goes
  // nowhere.
  await ann.emit("live:chunk", { ...live, data: Buffer.from(HEAD) })
  expect(pictures(bob)).toEqual([])
  await ann.emit("live:chunk", { ...live, data: Buffer.from(HEAD) }, tab)
  expect(pictures(bob)).toMatchObject([{ fresh: true }])
})

test("a host who is no administrator any more leaves the air to others", async () => {
  const { ann, bob, live } = await goLive()
  const path = `/api/channels/${live.chat_id}`
  await ann.call("POST", `${path}/admins`, { user_id: bob.id, role: "admin" })
  await ann.call("POST", `${path}/owner`, { user_id: bob.id })
  app.clock.advance(1000)
  ann.hears()
  await bob.call("POST", `${path}/admins`, { user_id: ann.id, role: "member" })
  // The loss of rank is noticed by the check that runs every second, so the clock has to move
  // before Ann hears of the end.
  app.clock.advance(1000)
  expect(ann.hears()).toContainEqual({ event: "live:ended", payload: live })
  await bob.emit("live:start", { ...live, kind: "video", mime: TYPE })
  expect(ann.hears()).toContainEqual({ event: "live:state", payload: expect.objectContaining({ live: true }) })
})

type Talk = Awaited<ReturnType<typeof askPrivate>>

// The price is for a minute and time counts by the second: 90 seconds at 6 cost 9. With 100 to
// spend at 40 a minute, two minutes take 80, and the 20 left can't pay for a third.
test.each<[reason: string, paid: number, price: number, seconds: number, end: (talk: Talk) => unknown]>([
  ["declined", 0, 6, 0, ({ answer }) => answer(false)],
  ["no_answer", 0, 6, 0, () => app.clock.advance(30_000)],
  ["viewer_hung_up", 0, 6, 0, ({ hangUp, bob }) => hangUp(bob)],
  ["viewer_hung_up", 9, 6, 90, ({ hangUp, bob }) => hangUp(bob)],
  ["host_hung_up", 3, 6, 30, ({ hangUp, ann }) => hangUp(ann)],
  ["no_balance", 80, 40, 120, () => {}],
  ["viewer_left", 3, 6, 30, ({ bob, live }) => bob.emit("live:leave", live)],
  ["live_ended", 3, 6, 30, ({ ann, live }) => ann.emit("live:stop", live)],
])("a private that ends by %s costs %d", async (reason, paid, price, seconds, end) => {
  const talk = await askPrivate(price)
  const { ann, bob } = talk
  // The first minute is taken with the request, before any answer. What wasn't used comes back at
  // the end, as the balance below shows.
  expect(VLM(bob)).toBe(100 - price)
  if (seconds) await talk.answer(true)
  // 90 seconds go by as 60 and then 30.
  for (let left = seconds; left > 0; left -= 60) app.clock.advance(Math.min(left, 60) * 1000)
  await end(talk)
  expect(bob.hears()).toContainEqual({
    event: "live:private",
    payload: expect.objectContaining({
      action: "ended",
      reason,
      private: expect.objectContaining({ paid: expect.closeTo(paid, 1) }),
    }),
  })
  expect(VLM(bob)).toBeCloseTo(100 - paid, 1)
  // The host gets 70 percent: of 9 paid, 6.3.
  expect(VLM(ann)).toBeCloseTo(100 + paid * 0.7, 1)
})

const VLM = (user: { id: number }) => balanceOf(app, user.id) / MILLION

async function askPrivate(price: number) {
  const { ann, bob, live } = await goLive(price)
  const path = `/api/channels/${live.chat_id}/private`
  const { id } = await bob.call<LivePrivate>("POST", path, { expected_price: price })
  return {
    ann,
    bob,
    live,
    answer: (accept: boolean) => ann.call("POST", `/api/channel-privates/${id}/answer`, { accept }),
    hangUp: (who: Person) => who.call("POST", `/api/channel-privates/${id}/end`),
  }
}
