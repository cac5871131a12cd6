import { afterEach, beforeEach, expect, test } from "vitest"
import type { AdReply, CampaignsReply } from "../../contract/ads.ts"
import type { ChannelStats } from "../../contract/channels.ts"
import { balanceOf, cashableOf, MILLION } from "../../service/people/balances.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"
import { DAY } from "../base/clock.ts"

let test_: Awaited<ReturnType<typeof openTestApp>>
let shop: Person
let owner: Person
let reader: Person
let channelId: number
beforeEach(async () => {
  test_ = await openTestApp()
  shop = test_.person("shop")
  owner = test_.person("owner")
  reader = test_.person("reader")
  const { chat } = await owner.call("POST", "/api/channels", {
    name: "Новости",
    username: "daily_news",
    is_public: true,
  })
  channelId = chat.id
  const form = new FormData()
  form.set("ads_enabled", "true")
  await owner.call("PATCH", `/api/channels/${chat.id}`, form)
  await reader.call("POST", `/api/channels/${chat.id}/join`)
})
afterEach(() => test_.close())

const AD = {
  title: "Ромашка",
  text: "Цветы с доставкой за час",
  url: "@shop",
  button: null,
  adult: false,
  places: ["channels"],
  categories: [],
  image: null,
  speed: 1,
  budget: 5,
}
const list = () => shop.call<CampaignsReply>("GET", "/api/ads/campaigns")
const buy = async (more?: object) => {
  await shop.call("POST", "/api/ads/campaigns", { ...AD, ...more })
  test_.app.clock.advance(6000)
  return (await list()).campaigns[0]!
}
const served = async (person: Person) => (await person.call<AdReply>("GET", `/api/ads/serve?chat_id=${channelId}`)).ad
const report = (person: Person, campaign_id: number, kind: string) =>
  person.call("POST", "/api/ads/event", { campaign_id, chat_id: channelId, kind })
const coins = ({ id }: Person) => balanceOf(test_.app, id)

test("one reader is paid for once a day, the owner has their share, a stop returns the exact rest", async () => {
  const before = [coins(shop), cashableOf(test_.app, shop.id), coins(owner)]
  const { id, status } = await buy()
  expect(status).toBe("active")
  expect(await served(reader)).toMatchObject({ id, title: "Ромашка" })
  for (const kind of ["view", "view", "click", "click"]) await report(reader, id, kind)
  // Neither of them is somebody who reads the channel.
  expect([await served(owner), await served(shop)]).toEqual([null, null])
  for (const person of [owner, shop]) await report(person, id, "view")

  expect((await list()).campaigns[0]).toMatchObject({ views: 1, clicks: 2, spent: 0.002 })
  expect(coins(owner) - before[2]!).toBe(1400)
  const { ads } = await owner.call<ChannelStats>("GET", `/api/channels/${channelId}/stats`)
  expect(ads).toMatchObject({ views: 1, earned: 0.0014 })

  for (const _ of "12") await shop.call("POST", `/api/ads/campaigns/${id}/stop`)
  expect((await list()).campaigns[0]).toMatchObject({ status: "finished", end_reason: "stopped", returned: 4.998 })
  expect([coins(shop), cashableOf(test_.app, shop.id)]).toEqual([before[0]! - 2000, before[1]! - 2000])
  expect(await served(reader)).toBeNull()

  test_.app.clock.advance(DAY)
  await report(reader, id, "view")
  expect(coins(shop)).toBe(before[0]! - 2000)
})

test("a refused advertisement gives everything back, and says why", async () => {
  const before = coins(shop)
  const campaign = await buy({ text: "Никакого обмана, честно" })
  expect(campaign).toMatchObject({ status: "rejected", returned: 5, spent: 0 })
  expect(campaign.review_note).not.toBe("")
  expect(coins(shop)).toBe(before)
  const notice = (await shop.call<{ chats: { last_message: { content: string } }[] }>("GET", "/api/chats")).chats[0]
  expect(notice?.last_message.content).toContain("отклонено")
})

test("an advertisement ends with the channel that it leads to, and the rest comes back", async () => {
  const before = coins(shop)
  const { chat } = await shop.call("POST", "/api/channels", { name: "Цветы", username: "Flowers_1", is_public: true })
  const { id } = await buy({ url: "@Flowers_1" })
  await report(reader, id, "view")
  await shop.call("DELETE", `/api/chats/${chat.id}`)
  test_.app.clock.advance(1000)
  expect((await list()).campaigns[0]).toMatchObject({ status: "rejected", review_note: "@Flowers_1 больше нет" })
  expect(coins(shop)).toBe(before - 2000)
})

test("nobody sees the advertisement of an account that is gone", async () => {
  const { id } = await buy()
  await shop.call("POST", "/api/ads/campaigns", { ...AD, title: "На проверке" })
  test_.app.accounts.removeUser(shop.user)
  test_.app.clock.advance(6000)
  expect(await served(reader)).toBeNull()
  await report(reader, id, "view")
  expect(coins(owner)).toBe(100 * MILLION)
})

test("who has Premium sees none, a paused one is seen by nobody", async () => {
  const { id } = await buy()
  test_.app.accounts.users.put(Object.assign(reader.user, { premium_until: "9999-01-01 00:00:00" }))
  expect(await served(reader)).toBeNull()
  test_.app.accounts.users.put(Object.assign(reader.user, { premium_until: null }))
  await shop.call("POST", `/api/ads/campaigns/${id}/pause`)
  expect(await served(reader)).toBeNull()
  await shop.call("POST", `/api/ads/campaigns/${id}/resume`)
  expect(await served(reader)).toMatchObject({ id })
})

test("a window comes once a day, the same one after three", async () => {
  const { id } = await buy({ places: ["popup"] })
  const popup = async () => (await reader.call<AdReply>("GET", "/api/ads/popup")).ad
  expect(await popup()).toMatchObject({ id, sponsored: true })
  await reader.call("POST", "/api/ads/slot/event", { campaign_id: id, place: "popup", kind: "view" })
  const days = []
  for (let day = 0; day < 5; day++) {
    days.push((await popup()) !== null)
    test_.app.clock.advance(DAY)
  }
  expect(days).toEqual([false, false, false, true, true])
})

test.each([
  ["a sum below the price of 1000 views", { speed: 4, budget: 7.99 }, "Минимум — 8"],
  ["18+ without the age", { adult: true }, "18"],
  ["a place that isn't sold", { places: ["wall"] }, "место"],
  ["a name that nobody has", { url: "@nobody_here" }, "не найден"],
  ["an open address", { url: "http://shop.example" }, "ссылку"],
  ["somebody else's picture", { places: ["popup"], image: "https://spy.example/a.png" }, "картинку"],
  ["more than the balance", { budget: 100.000001 }, "Недостаточно"],
])("%s is refused, and nothing is taken", async (_, more, text) => {
  await expect(shop.call("POST", "/api/ads/campaigns", { ...AD, ...more })).rejects.toThrow(text)
  expect(coins(shop)).toBe(100 * MILLION)
})
