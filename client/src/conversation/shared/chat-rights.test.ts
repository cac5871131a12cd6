import type { Chat } from "@contract/chat.ts"
import { expect, test } from "vitest"
import { peerName } from "@/core/ui/person.ts"
import { canInChat, hasAdminRight, isMutedChat, memberCountText, permsSummary } from "./chat-rights.ts"

const chat = (more: Partial<Chat>) => ({ type: "group", my_role: "member", ...more }) as Chat

test("only an explicit false takes a right or a permission away", () => {
  const cases: [Partial<Chat>, string, boolean][] = [
    [{ type: "channel", perms: { send: false } }, "send", true],
    [{}, "send", true],
    [{ perms: { send: false } }, "send", false],
    [{ my_role: "admin", perms: { send: false, calls: false } }, "calls", true],
    [{ my_role: "admin", my_rights: { pin: false } }, "pin", true],
    [{ my_role: "admin", my_rights: { pin: false }, perms: { pin: false } }, "pin", false],
    [{ my_role: "admin", my_rights: {}, perms: { pin: false } }, "pin", true],
  ]
  for (const [record, permission, allowed] of cases) expect(canInChat(chat(record), permission)).toBe(allowed)
  expect(hasAdminRight(chat({ my_role: "owner", my_rights: { info: false } }), "info")).toBe(false)
  expect(hasAdminRight(chat({ type: "channel", my_role: "admin", my_rights: { info: false } }), "info")).toBe(true)
  expect(hasAdminRight(chat({}), "info")).toBe(false)
})

test("what the rights are called", () => {
  expect(permsSummary({ perms: { send: false, media: false } })).toBe("Пишут только администраторы")
  expect(permsSummary({ perms: { media: false, calls: false } })).toBe("Ограничено: 2")
  expect(permsSummary({ perms: { info: false } })).toBe("Как обычно: название и фото меняют администраторы")
  expect(permsSummary({ perms: { info: true } })).toBe("Участникам можно всё, даже менять название и фото")
  expect([0, 1, 3, 11, 21].map(memberCountText)).toEqual([
    "0 участников",
    "1 участник",
    "3 участника",
    "11 участников",
    "21 участник",
  ])
  expect(peerName({ display_name: "", username: "bob" })).toBe("@bob")
  expect(peerName({})).toBe("Собеседник")
  expect(isMutedChat({ notify_mode: "mentions", muted: false })).toBe(true)
})
