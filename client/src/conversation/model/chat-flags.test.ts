/*
 * Checks who may write and what stands under a chat's name, mostly as tables in which a row
 * changes a few fields of one direct chat. The second table feeds the result of `chatFlags` into
 * `statusLine`, so it covers both together.
 */
import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import type { Gate } from "../engine/conversation.ts"
import { statusLine } from "../screen/header/status-line.ts"
import { chatFlags } from "./chat-flags.ts"

const peer = { id: 2, username: "boris", display_name: "Борис", online: true }
/**
 * The fields of a row come last and replace the defaults, `peer` included; groups and channels
 * keep the peer unless a row changes it.
 */
const make = (more: Partial<Chat>) => ({ id: 5, type: "direct", name: "Чат", peer, ...more }) as Chat
const flagsOf = (more: Partial<Chat>, gate: Gate | null = null) => chatFlags(make(more), { myId: 1, gate })

// The last column is the expected `canWrite`. Rights and obstacles are separate: an author with
// `can_post` is still stopped by a gate, and a ban stops even the owner.
test.each<[string, Partial<Chat>, Gate | null, boolean]>([
  ["a direct chat", {}, null, true],
  ["a reader of a channel", { type: "channel" }, null, false],
  ["an author of a channel", { type: "channel", can_post: true }, null, true],
  ["a channel that must be confirmed first", { type: "channel", can_post: true }, "ADULT_CONFIRM", false],
  ["a group for announcements", { type: "group", perms: { send: false } }, null, false],
  ["its administrator", { type: "group", perms: { send: false }, my_role: "admin" }, null, true],
  ["a banned group's owner", { type: "group", banned: { reason: "спам" }, my_role: "owner" }, null, false],
  ["a stopped bot", { type: "bot", bot_stopped: true }, null, false],
])("who can write: %s", (_, chat, gate, canWrite) => {
  expect(flagsOf(chat, gate).canWrite).toBe(canWrite)
})

test("a closed topic keeps out members, not administrators", () => {
  // The topic is closed for both, so only the role can make the difference.
  const around = { myId: 1, gate: null, topicClosed: true }
  const canWrite = (my_role: Chat["my_role"]) => chatFlags(make({ type: "group", my_role }), around).canWrite
  expect([canWrite("member"), canWrite("admin")]).toEqual([false, true])
})

// The rows also fix what wins: a lost connection hides typing, a group names who types while a
// direct chat doesn't, and a channel keeps its subscriber count even when somebody types. The
// counts 3 and 21 need different Russian word forms.
test.each<[string, Partial<Chat>, { typing?: string; offline?: boolean }]>([
  ["в сети", {}, {}],
  ["печатает…", {}, { typing: "Борис" }],
  ["соединение…", {}, { typing: "Борис", offline: true }],
  ["заметки, файлы и пароли — только для вас", { saved: true }, {}],
  ["Борис, Вера печатает…", { type: "group" }, { typing: "Борис, Вера" }],
  ["3 участника", { type: "group", members_count: 3 }, {}],
  ["21 подписчик · @news", { type: "channel", members_count: 21, username: "news" }, { typing: "Борис" }],
  ["бот · @boris", { type: "bot" }, {}],
  ["администрация Vellomirk", { type: "bot", peer: { ...peer, face: "admin" } }, {}],
])("under the name: %s", (line, chat, { typing = "", offline = false }) => {
  expect(statusLine(make(chat), { flags: flagsOf(chat), offline, typing })).toBe(line)
})
