import type { Chat } from "@contract/chat.ts"
import type { Message, QuotedMessage } from "@contract/message.ts"
import { beforeEach, expect, test } from "vitest"
import { newKeyPair } from "@/core/base/crypto.ts"
import { saveSession } from "@/core/net/session.ts"
import { encryptPayload, newChatKey, saveChatKey } from "@/core/vault/chat-keys.ts"
import { adoptIdentity, wipeAccountData } from "@/core/vault/key-store.ts"
import { idb } from "@/core/vault/local-db.ts"
import { saveNoTrace } from "@/core/vault/lock-config.ts"
import type { MessagePayload } from "./message.ts"
import { forgetSearchIndex, searchMessages, snippetOf } from "./message-search.ts"

const user = { id: 7, username: "anna", display_name: "Анна" }
const friends = { id: 1, type: "direct", name: "Борис" } as Chat
const news = { id: 2, type: "channel", name: "Новости" } as Chat
const key = newChatKey()

const row = (id: number, more: Partial<Message>) =>
  ({ id, sender_id: 7, type: "e2e", meta: {}, created_at: "2026-01-01 10:00:00", ...more }) as Message
const sealed = (id: number, payload: MessagePayload, more: Partial<Message> = {}) =>
  row(id, { content: encryptPayload(key, payload), ...more })

beforeEach(async () => {
  await wipeAccountData()
  saveSession({ user })
  await adoptIdentity(newKeyPair().priv)
  await saveChatKey(friends.id, key)
  await idb.set("messages", friends.id, [
    sealed(10, { t: "text", text: "Пирог с **вишней**" }),
    sealed(11, { t: "text", text: "::stk:vishnya" }),
    sealed(12, { t: "file", name: "Вишня.pdf", mime: "application/pdf", text: "" }),
    sealed(13, { t: "text", text: "Тайная вишня" }, { expires_at: "2026-01-02 10:00:00" }),
    sealed(16, { t: "image", name: "", mime: "", text: "Вишня на один раз", once: true }),
    row(14, { type: "system", content: "Вишня" }),
    row(15, { content: "не открыть" }),
    sealed(17, { t: "text", text: "Понял" }, { reply_to: { id: 13, content: "Тайная вишня" } as QuotedMessage }),
  ])
  await idb.set("messages", news.id, [row(20, { type: "text", content: "<b>Виш</b> не <i>вишня</i>" })])
})

const find = async (query: string) => (await searchMessages([friends, news], query))?.map(({ id, text }) => [id, text])

test("messages that this device keeps are found, but for what has deleted itself or is seen once", async () => {
  const hits = [
    [20, "Виш не вишня"],
    [12, "Вишня.pdf"],
    [10, "Пирог с вишней"],
  ]
  expect(await find(" ВИШН ")).toEqual(hits)
  expect(await find("в")).toEqual([])
  const kept = (await idb.get<Message[]>("messages", friends.id))!
  expect(kept.map(({ id }) => id)).not.toContain(13)
  expect(kept.at(-1)).toMatchObject({ id: 17, reply_to: null })

  await idb.del("messages", news.id)
  expect(await find("вишн")).toHaveLength(3)
  forgetSearchIndex()
  expect(await find("вишн")).toHaveLength(2)
  await saveNoTrace(true)
  expect(await searchMessages([friends, news], "вишн")).toBeNull()
})

test("a snippet shows what stands around the hit", () => {
  const text = `${"а".repeat(30)}вишня${"б".repeat(100)}`
  expect(snippetOf(text, "Вишня")).toEqual({ text: `…${text.slice(6, 76)}…`, hit: 25 })
  expect(snippetOf("Пирог с вишней", "вишн")).toEqual({ text: "Пирог с вишней", hit: 8 })
  expect(snippetOf("Пирог", "торт", 3)).toEqual({ text: "Пир", hit: -1 })
})
