import { expect, test } from "vitest"
import { mentionIds, mentionQuery, mentionSuggestions, mentionsAll } from "./mentions.ts"

const members = [
  { id: 1, username: "anna_k", display_name: "Анна Котова" },
  { id: 2, username: "boris", display_name: "Борис" },
  { id: 3, username: "", display_name: "Котик" },
]

test.each([
  ["@", { query: "", from: 0 }],
  ["привет, @Анн", { query: "анн", from: 8 }],
  ["почта@анн", null],
  [`@${"a".repeat(33)}`, null],
  ["@anna_k ", null],
])("the name typed in %s", (text, expected) => {
  expect(mentionQuery(text, text.length)).toEqual(expected)
})

test("suggests by the beginning of any word, and only whom an @name can reach", () => {
  const ids = (query: string) => mentionSuggestions(members, query).map(({ id }) => id)
  expect([ids(""), ids("кот"), ids("bo"), ids("нна")]).toEqual([[1, 2], [1], [2], []])
})

test("tells who is meant in a text", () => {
  expect(mentionIds("@Boris, спроси @anna_k и @boris", members)).toEqual([2, 1])
  expect(mentionIds("me@boris @bor", members)).toEqual([])
  expect(["@ВСЕ, сюда", "@all", "@allo", "а@все"].map(mentionsAll)).toEqual([true, true, false, false])
})
