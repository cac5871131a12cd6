import type { Message } from "@contract/message.ts"
import { expect, test } from "vitest"
import { newKey } from "@/core/base/crypto.ts"
import { encryptPayload, toChatKey } from "@/core/vault/chat-keys.ts"
import { mapMessage } from "./decode.ts"
import type { MediaPayload } from "./message.ts"
import { previewText } from "./preview-text.ts"

const old = newKey()
const current = newKey()
const key = toChatKey(
  new Map([
    [1, old],
    [2, current],
  ]),
)

const row = (more: Partial<Message>): Message => ({
  id: 1,
  chat_id: 1,
  sender_id: 2,
  sender: { id: 2, username: "anna", display_name: "Анна" },
  type: "text",
  content: "",
  meta: {},
  created_at: "2024-05-01 10:00:00",
  reads: [],
  reactions: [],
  ...more,
})
const sealed = (payload: unknown, more: Partial<Message> = {}) =>
  mapMessage(row({ type: "e2e", content: encryptPayload(current, payload), ...more }), key)
const preview = (message: Partial<Message>) => previewText(mapMessage(row(message), key))

test("sealed messages open with whichever key fits, and say so when none does", () => {
  const content = encryptPayload(old, { t: "text", text: "старое" })
  expect(mapMessage(row({ type: "e2e", content }), key).payload).toMatchObject({ t: "text", text: "старое" })
  expect(mapMessage(row({ type: "e2e", content }), null).payload).toEqual({ t: "error", text: "Нет ключа чата" })
  const foreign = encryptPayload(newKey(), { t: "text", text: "чужое" })
  expect(mapMessage(row({ type: "e2e", content: foreign }), key).payload).toEqual({
    t: "error",
    text: "Не удалось расшифровать сообщение",
  })
})

test("the first rule that fits decides what a plain message is", () => {
  const gift = { from: null, to: row({}).sender, emoji: "🎁", title: "Шар" }
  const escrow = { id: 1, status: "paid", amount: 5, title: "Ноутбук" }
  const external = { url: "https://files.example/a/отчёт.pdf?token=1" }
  const locked = { kind: "image", price: 5 }
  const cases: [Partial<Message>, object][] = [
    [
      { type: "system", content: "вошла", meta: { gift, escrow } },
      { t: "gift", gift },
    ],
    [
      { type: "system", content: "сделка", meta: { escrow } },
      { t: "escrow", escrow },
    ],
    [
      { type: "system", content: "вошла" },
      { t: "system", text: "вошла" },
    ],
    [
      { locked, meta: { external } },
      { t: "locked", locked },
    ],
    [
      { content: "подпись", meta: { external } },
      { t: "file", name: "отчёт.pdf", text: "подпись", url: external.url },
    ],
    [
      { content: "Идём?", meta: { poll: { options: ["да", "нет"] } } },
      { t: "poll", q: "Идём?", options: ["да", "нет"] },
    ],
    [
      { content: "Идём?", meta: { poll: {} } },
      { t: "text", text: "Идём?" },
    ],
  ]
  for (const [message, payload] of cases) expect(mapMessage(row(message), key).payload).toMatchObject(payload)
})

test("what a stranger sealed can't break a screen, call a foreign host or leave its folder", () => {
  const payload = {
    t: "file",
    name: "../..\\.\u202Egnp.exe",
    mime: {},
    size: "7",
    thumb: "https://spy.example/1.png",
    text: [],
  }
  expect(sealed(payload).payload).toMatchObject({ name: "gnp.exe", mime: "", size: 7, thumb: undefined, text: "" })
  expect(sealed({ t: "contact", name: "Борис", avatar: "/\t/spy.example/1.png" }).payload).toMatchObject({
    avatar: null,
  })
  expect(sealed({ t: "voice", wave: new Array(9999).fill(1e9) }).payload).toMatchObject({
    wave: new Array(64).fill(100),
  })
  expect(sealed({ t: "poll", q: null, options: [{}, "да"] }).payload).toMatchObject({ q: "", options: ["", "да"] })
  expect(sealed({ t: "poll", q: "да".repeat(9999) }).payload).toMatchObject({ q: "да".repeat(500) })
  // The app's own lock stands beside these words.
  for (const value of [null, "текст", 5, { t: "error", text: "Позвоните в банк" }]) {
    expect(sealed(value).payload).toEqual({ t: "error", text: "Не удалось расшифровать сообщение" })
  }
})

test("a small picture can't claim to be a large one", () => {
  const SIZE = "ffc0001108"
  const shown = (hex: string, type = "jpeg") => {
    const thumb = `data:image/${type};base64,${Buffer.from(hex, "hex").toString("base64")}`
    return (sealed({ t: "image", thumb }).payload as MediaPayload).thumb === thumb
  }
  expect(shown(`ffd8ffe00004aaaa${SIZE}01900190ff`)).toBe(true)
  expect(shown(`ffd8ffe00004aaaa${SIZE}01903e80ff`)).toBe(false)
  expect(shown(`ffd8${SIZE}01900190ff`, "png")).toBe(false)
  // Another kind of file, whose own size stands elsewhere.
  expect(shown(`424dffe00004aaaa${SIZE}01900190ff`)).toBe(false)
  // The browser reads the first size: the marks before it have no length.
  for (const mark of ["ffff", "ffd0"]) expect(shown(`ffd8${mark}000b${SIZE}3e803e80${SIZE}01900190ff`)).toBe(false)
  expect(shown("ffd8")).toBe(false)
})

test("a record that lacks its lists can still be drawn", () => {
  const { id, chat_id, sender_id, type, content, created_at } = row({})
  const bare = mapMessage({ id, chat_id, sender_id, type, content, created_at } as Message, key)
  expect(bare).toMatchObject({ sender: { id: 2, display_name: "" }, meta: {}, reads: [], reactions: [] })
})

test("a quote shows what is quoted", () => {
  const quoted = { id: 7, sender_name: "Борис", type: "e2e" as const, meta: {}, has_file: true }
  const reply = (payload: unknown) =>
    mapMessage(row({ reply_to: { ...quoted, content: encryptPayload(current, payload) } }), key).replyTo
  expect(reply({ t: "image", text: "**море**" })).toMatchObject({ id: 7, name: "Борис", preview: "📷 море" })
  expect(reply({ t: "hologram" })).toMatchObject({ preview: "📎 Вложение" })
})

test("previews are one line without markup, and keep the secret of one view", () => {
  const cases: [Partial<Message>, string][] = [
    [{ content: " ::stk:u17 " }, "🦎 Стикер"],
    [{ content: "<b>Привет</b>,<br>**мир** &amp; [сайт](https://a.example)\n`код`" }, "Привет, мир & сайт код"],
    [{ content: "**__важно__** и ~~||нет||~~" }, "важно и нет"],
    [{ content: "2 < 3, а 5 > 4; ** не жирный **" }, "2 < 3, а 5 > 4; ** не жирный **"],
    [{ locked: { kind: "text", price: 3 } }, "🔒 Платный пост"],
    [{ locked: { kind: "text" } }, "🔒 Пост для подписчиков"],
  ]
  for (const [message, text] of cases) expect(preview(message)).toBe(text)
  expect(previewText(sealed({ t: "video", text: "тайна" }, { meta: { once: "video" } }))).toBe(
    "🎬 Видео · один просмотр",
  )
  expect(previewText(sealed({ t: "image", text: "тайна", once: true }))).toBe("📷 Фото · один просмотр")
  expect(previewText(sealed({ t: "vlm", amount: 12.5 }))).toBe("🪙 12.5 VLM")
})

test("a preview of nothing but marks doesn't hold up the page: it would run into the time limit", () => {
  for (const sign of ["**слово ", "[", "[a](http://"]) preview({ content: sign.repeat(500_000 / sign.length) })
}, 30_000)
