/*
 * Tests people's bots from both sides: anna and boris use the service's own routes, while ask
 * calls /bot<token>/<method> as a bot's library does. The tests follow a bot from its making
 * through messages, a new token, a webhook and an attached Telegram bot to its removal. Where the
 * service acts only later, as with BotFather's replies or the removal of bots without an owner,
 * the test advances the clock itself.
 */
import { afterEach, beforeEach, expect, test } from "vitest"
import type { Chat } from "../../contract/chat.ts"
import type { BotCreatedReply, BotPlatformInfo, BotTokenReply, TelegramLinkResult } from "../../contract/own-bots.ts"
import { openTestApp, type Person } from "../../tests/harness/service.ts"

let test_: Awaited<ReturnType<typeof openTestApp>>
let anna: Person
let boris: Person
beforeEach(async () => {
  test_ = await openTestApp()
  anna = test_.person("anna")
  boris = test_.person("boris")
})
afterEach(() => test_.close())

const NEW = { username: "shop_bot", name: "Магазин" }
/**
 * Must equal the token that own-bots.ts accepts, or the import test fails.
 */
const TELEGRAM = "110000001:VELLOMIRK-TEST-TOKEN-OF-ROMASHKA-SHOP"

interface Update {
  update_id: number
  message: { text?: string; chat: { id: number }; from: { id: number }; entities?: object[] }
}

/** As a bot's library asks. */
async function ask<T>(token: string, method: string, fields?: object) {
  // Forms are passed as they are, so that the request sets their content type itself, with the
  // boundary that FormData needs. Anything else goes as JSON, and absent fields as {}.
  const isForm = fields instanceof FormData || fields instanceof URLSearchParams
  const json = { headers: { "content-type": "application/json" }, body: JSON.stringify(fields ?? {}) }
  const init = { method: "POST", ...(isForm ? { body: fields } : json) }
  // The request is made in memory and has no connection, so an empty socket is put in its place.
  const response = await test_.app.http.hono.request(`/bot${token}/${method}`, init, { incoming: { socket: {} } })
  return { status: response.status, ...((await response.json()) as { ok: boolean; result: T; description?: string }) }
}

const texts = async (person: Person, chat: Chat) => (await person.history(chat)).map(({ content }) => content)

test("a bot hears what is written to it and answers, once for each message", async () => {
  const { bot, token } = await anna.call<BotCreatedReply>("POST", "/api/bots", NEW)
  const { chat } = await boris.call("POST", "/api/chats/direct", { user_id: bot.id })
  // Not awaited, because the call has to be waiting when boris writes. Offset 2 clears away an
  // update numbered 1, and his message is expected as number 2.
  const waiting = ask<Update[]>(token, "getUpdates", { offset: 2, timeout: 50 })
  await boris.say(chat, { type: "text", content: "Есть кроссовки?" })

  const [update] = (await waiting).result
  expect(update).toMatchObject({ update_id: 2, message: { text: "Есть кроссовки?" } })
  // The id goes back just as the update gave it, which also tests that sendmessage takes the
  // offset off again.
  const said = await ask(token, "sendMessage", { chat_id: update!.message.chat.id, text: "Есть!" })
  expect(said.ok).toBe(true)
  const marked = { chat_id: update!.message.chat.id, text: "<b>Есть!</b>", parse_mode: "HTML" }
  expect(await ask(token, "sendMessage", marked)).toMatchObject({ status: 400, ok: false })
  // The refused message with parse_mode has left nothing in the chat.
  expect(await texts(boris, chat)).toEqual(["Есть кроссовки?", "Есть!"])
  // Whoever runs the bot finds their own id among the administrators.
  const { my_id, api_base, bots } = await boris.call<BotPlatformInfo>("GET", "/api/bots")
  // Boris owns no bots, yet my_id is the very id under which a bot sees him.
  expect([update!.message.from.id, bots]).toEqual([my_id, []])
  expect(api_base).toMatch(/\/bot<token>\/$/)
  // Offset 3 confirms update 2, so nothing is left to collect.
  expect((await ask<Update[]>(token, "getUpdates", { offset: 3 })).result).toEqual([])
})

test("libraries that send forms are understood as well", async () => {
  const { bot, token } = await anna.call<BotCreatedReply>("POST", "/api/bots", NEW)
  const { chat } = await boris.call("POST", "/api/chats/direct", { user_id: bot.id })
  await boris.say(chat, { type: "text", content: "Есть кроссовки?" })
  // A form carries text only, so the offset arrives as "2" and has to be read as a number.
  const [update] = (await ask<Update[]>(token, "getUpdates", new URLSearchParams({ offset: "2" }))).result
  const form = new FormData()
  form.set("chat_id", String(update!.message.chat.id))
  form.set("text", "Есть!")
  expect(await ask(token, "sendMessage", form)).toMatchObject({ result: { text: "Есть!" } })
  // The message is still unconfirmed, since offset 2 removes only what is below 2. The capital in
  // "True" must not matter.
  await ask(token, "deleteWebhook", new URLSearchParams({ drop_pending_updates: "True" }))
  expect((await ask<Update[]>(token, "getUpdates")).result).toEqual([])
})

test("only the newest token opens the bot, and only its owner changes it", async () => {
  const { bot, token } = await anna.call<BotCreatedReply>("POST", "/api/bots", NEW)
  const { chat } = await boris.call("POST", "/api/chats/direct", { user_id: bot.id })
  // This call begins with the old token and is still waiting when that token is replaced.
  const waiting = ask(token, "getUpdates", { offset: 2, timeout: 50 })
  // Answered after the other has begun to wait.
  await ask(token, "getMe")
  const next = await anna.call<BotTokenReply>("POST", `/api/bots/${bot.id}/rotate-token`)
  // The message wakes the waiting call, which must then end in 401 and not hand the text to the
  // holder of the old token.
  await boris.say(chat, { type: "text", content: "Мой адрес: Тула, Садовая, 5" })
  expect([await waiting, await ask(token, "getMe")]).toMatchObject([{ status: 401 }, { status: 401, ok: false }])
  expect(await ask(next.token, "getMe")).toMatchObject({ result: { is_bot: true, username: "shop_bot" } })
  for (const [method, path] of [
    ["PATCH", ""],
    ["DELETE", ""],
    ["POST", "/rotate-token"],
    ["POST", "/telegram"],
  ] as const) {
    // A stranger gets 404, as if there were no such bot. The empty body shows for "/telegram" that
    // the owner is checked before the token, which would be refused with another error.
    await expect(boris.call(method, `/api/bots/${bot.id}${path}`, {})).rejects.toMatchObject({ status: 404 })
  }
  await anna.call("DELETE", `/api/bots/${bot.id}`)
  expect(await ask(next.token, "getMe")).toMatchObject({ status: 401 })
})

test("a bot goes with its owner's account, out of the chats of others too", async () => {
  const { bot, token } = await anna.call<BotCreatedReply>("POST", "/api/bots", NEW)
  await boris.call("POST", "/api/chats/direct", { user_id: bot.id })
  test_.app.accounts.removeUser(anna.user)
  // Bots without an owner are looked for once a second, so removing anna isn't enough by itself.
  test_.app.clock.advance(1000)
  expect(await ask(token, "getMe")).toMatchObject({ status: 401 })
  const { chats } = await boris.call<{ chats: Chat[] }>("GET", "/api/chats")
  expect(chats.filter(({ peer }) => peer?.id === bot.id)).toEqual([])
  expect((await boris.call<BotCreatedReply>("POST", "/api/bots", NEW)).bot.username).toBe(NEW.username)
})

// Only "vellomirk_bot" fits the pattern in botNameFor and is left for usernameFor to refuse. The
// next three don't end in "bot", and the last has Cyrillic letters, which \w doesn't match.
test.each([["vellomirk_bot"], ["anna"], ["botfather"], ["shop"], ["магазин_bot"]])(
  "%s is no name for a bot",
  async (username) => {
    await expect(anna.call("POST", "/api/bots", { ...NEW, username })).rejects.toThrow(/@имя|Имена/)
  },
)

test("a bot that has given its address collects nothing until it takes the address back", async () => {
  const { bot, token } = await anna.call<BotCreatedReply>("POST", "/api/bots", NEW)
  await anna.call("PATCH", `/api/bots/${bot.id}`, { webhook_url: "https://shop.example/hook" })
  expect(await ask(token, "getUpdates")).toMatchObject({ status: 409 })
  // Taking the address back empties webhook_url, the field that getupdates checks before it
  // refuses with 409.
  expect(await ask(token, "deleteWebhook")).toMatchObject({ result: true })
  expect(await ask(token, "getUpdates")).toMatchObject({ result: [] })
})

test("BotFather makes a bot from a name and an @name; a taken one is asked for again", async () => {
  const { botfather } = await anna.call<BotPlatformInfo>("GET", "/api/bots")
  const { chat } = await anna.call("POST", "/api/chats/direct", { user_id: botfather!.id })
  const say = async (content: string) => {
    await anna.say(chat, { type: "text", content })
    // The reply is posted by a timer, so the clock has to move before the last text is read.
    test_.app.clock.advance(1000)
    return (await texts(anna, chat)).at(-1)!
  }
  expect(await say("/newbot")).toContain("Как назовём бота?")
  expect(await say("Кроссовки")).toContain("@имя бота")
  expect(await say("vellomirk_shop_bot")).toContain("Попробуйте ещё раз")
  const done = await say("@Krossy_bot")
  const [token] = /\d+:[\w-]+/.exec(done)!
  expect(await ask(token, "getMe")).toMatchObject({ result: { first_name: "Кроссовки", username: "krossy_bot" } })
  // The talk ended with the bot's making, so these thanks aren't taken for a name.
  expect(await say("Спасибо")).toContain("/newbot")
})

test("a bot of Telegram belongs to one account, and its token works here", async () => {
  // One digit more in front makes it a different token.
  await expect(anna.call("POST", "/api/bots/import-telegram", { token: `1${TELEGRAM}` })).rejects.toThrow("Telegram")
  const first = await anna.call<TelegramLinkResult>("POST", "/api/bots/import-telegram", { token: TELEGRAM })
  const again = await anna.call<TelegramLinkResult>("POST", "/api/bots/import-telegram", { token: TELEGRAM })
  // The second import finds the bot that the first one made and doesn't make another.
  expect([first.existing, again.existing, again.bot.id]).toEqual([false, true, first.bot.id])
  await expect(boris.call("POST", "/api/bots/import-telegram", { token: TELEGRAM })).rejects.toMatchObject({
    status: 409,
  })
  expect(await ask(TELEGRAM, "getMe")).toMatchObject({ result: { username: "romashka_shop_bot" } })
  await anna.call("DELETE", `/api/bots/${first.bot.id}/telegram`)
  // The hash went with the attachment, so this token finds no bot any more.
  expect(await ask(TELEGRAM, "getMe")).toMatchObject({ status: 401 })
})
