/*
 * Checks `registerError` by spoiling one valid form a little at a time, and checks that a
 * generated username gets through the same rules.
 */
import { expect, test } from "vitest"
import { type RegisterFields, randomUsername, registerError } from "./register-rules.ts"

/**
 * Breaks no rule, so an error in a row comes from that row's change. The password has exactly six
 * characters, the shortest length allowed.
 */
const good: RegisterFields = {
  login: "anna.secret",
  username: "@Anna_S",
  password: "шесть6",
  repeat: "шесть6",
  email: "Anna@Example.com",
  terms: true,
}

test.each<[string, Partial<RegisterFields>, boolean, string]>([
  ["all is well", {}, true, ""],
  ["a name of two letters", { username: "an" }, true, "@имя:"],
  ["the public name gives the login away", { login: " Anna_S ", username: "@anna_s" }, true, "Логин для входа"],
  ["five characters", { password: "пять5", repeat: "пять5" }, true, "Пароль не короче 6"],
  ["a slip in the repetition", { repeat: "шесть" }, true, "Пароли не совпадают"],
  ["no e-mail on the web", { email: "" }, true, "Укажите почту"],
  ["no e-mail in the app", { email: "", terms: false }, false, ""],
  ["half an e-mail in the app", { email: "anna@" }, false, "Укажите почту"],
  ["terms not accepted", { terms: false }, true, "Примите"],
])("%s", (_, change, web, error) => {
  expect(registerError({ ...good, ...change }, web).startsWith(error)).toBe(true)
  // Needed beside the line above: any text starts with an empty string, so `startsWith` alone
  // would pass a valid row that got an error.
  expect(registerError({ ...good, ...change }, web) === "").toBe(error === "")
})

test("a random name passes the rules", () => {
  expect(registerError({ ...good, username: randomUsername() }, true)).toBe("")
})
