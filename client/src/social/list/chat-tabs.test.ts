/*
 * Checks the tabs' counts, their contents and the name search on four small chats and one folder.
 * The same fixtures serve both tests, so changing one shifts several expected lists.
 */
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { chatsOfTab, chatTabs, findChats } from "./chat-tabs.ts"

const chat = (id: number, type: Chat["type"], more: Partial<Chat> = {}): Chat => ({
  id,
  type,
  name: `Чат ${id}`,
  ...more,
})

const safe = chat(1, "direct", { saved: true, name: "Сейф" })
const anna = chat(2, "direct", { unread: 3, peer: { id: 9, username: "Anna_k", display_name: "Анна" } })
/**
 * Set to "mentions", it counts as muted: it adds to n but not to unread, hence 0 for the group
 * tab.
 */
const team = chat(3, "group", { unread: 5, notify_mode: "mentions" })
const old = chat(4, "group", { archived: true, unread: 1 })
const chats = [safe, anna, team, old]
/**
 * Lists 4 before 3 and names 77, which doesn't exist. The tab still holds two chats, in the order
 * of the chat list: 3, 4.
 */
const work = { id: "a1", name: "Работа", chats: [4, 3, 77] }

test("tabs count what they show", () => {
  const tabs = chatTabs(chats, [work])
  expect(tabs.map(({ id, n, unread }) => [id, n, unread])).toEqual([
    ["all", 3, 1],
    ["f:a1", 2, 1],
    ["unread", 2, 1],
    ["direct", 1, 1],
    ["group", 1, 0],
  ])
  const ids = tabs.map((tab) => chatsOfTab(chats, tab).map(({ id }) => id))
  expect(ids).toEqual([[1, 2, 3], [3, 4], [2, 3], [2], [3]])
  expect(chatTabs([], []).map(({ id }) => id)).toEqual(["all"])
})

test("the search finds chats by name and @name, in the archive too", () => {
  const found = (text: string) => findChats(chats, text).map(({ id }) => id)
  expect([found(" @anna"), found("ЧАТ"), found("сейф"), found("zz")]).toEqual([[2], [2, 3, 4], [1], []])
})
