import { expect, test } from "vitest"
import { EMPTY_POLL, type PollForm, readPoll, removeOption, writeOption } from "./poll-draft.ts"

const form = (more: Partial<PollForm>): PollForm => ({
  ...EMPTY_POLL,
  question: " Когда? ",
  options: ["Да", "Нет", ""],
  ...more,
})

test("a field follows the last one that is written into, up to ten", () => {
  expect(writeOption(["", ""], 1, "Да")).toEqual(["", "Да", ""])
  expect(writeOption(["", ""], 0, "Да")).toEqual(["Да", ""])
  expect(writeOption(["", ""], 1, " ")).toEqual(["", " "])
  const nine = new Array<string>(9).fill("x")
  const ten = writeOption([...nine, ""], 9, "Да")
  expect(ten).toHaveLength(10)
  expect(removeOption(ten, 0)).toEqual([...nine.slice(1), "Да", ""])
})

test.each<[string, Partial<PollForm>, boolean, object | string]>([
  ["plain", {}, false, { q: "Когда?", options: ["Да", "Нет"], anon: true, multi: false }],
  [
    "open, several answers",
    { anon: false, multi: true },
    false,
    { q: "Когда?", options: ["Да", "Нет"], anon: false, multi: true },
  ],
  ["of a channel", { anon: false }, true, { q: "Когда?", options: ["Да", "Нет"], anon: true, multi: false }],
  [
    "quiz whose blank fields don't count",
    { quiz: true, multi: true, options: ["Да", " ", "Нет"], correct: 2 },
    false,
    { q: "Когда?", options: ["Да", "Нет"], anon: true, multi: false, quiz: 1 },
  ],
  ["without a question", { question: " " }, false, "Введите вопрос"],
  ["with one option", { options: ["Да", " "] }, false, "Нужно минимум два варианта"],
  ["with the same option twice", { options: ["Да", " да "] }, false, "Варианты не должны повторяться"],
  ["quiz whose mark stands on an empty field", { quiz: true, correct: 2 }, false, "Отметьте правильный ответ"],
])("a poll %s", (_, more, isChannel, expected) => {
  if (typeof expected === "string") expect(() => readPoll(form(more), isChannel)).toThrow(expected)
  else expect(readPoll(form(more), isChannel)).toEqual(expected)
})
