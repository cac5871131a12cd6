/*
 * Holds the rules of the registration form and makes random usernames that obey them.
 * `registerError` normalises the values for its checks only; the form itself stays as typed.
 */
import { plainName } from "@/core/base/format.ts"

/**
 * Used by the rule below and by the hint under the password input, so the two can't drift apart.
 */
export const MIN_PASSWORD_LENGTH = 6
const LOGIN_RE = /^[a-z0-9_.-]{3,32}$/
export const USERNAME_RE = /^[a-z0-9_]{3,32}$/
const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

export const cleanLogin = (text: string) => text.trim().toLowerCase()
export const cleanUsername = (text: string) => plainName(text).toLowerCase()

export const loginError = (login: string) => (LOGIN_RE.test(login) ? "" : "Логин: 3–32 символа, латиница, цифры, _ . -")

export interface RegisterFields {
  login: string
  username: string
  password: string
  repeat: string
  email: string
  terms: boolean
}

/** The first rule that the form breaks; empty when it may go. */
export function registerError(
  { login, username, password, repeat, email, terms }: RegisterFields,
  web: boolean,
): string {
  const name = cleanUsername(username)
  const mail = email.trim().toLowerCase()
  if (!USERNAME_RE.test(name)) return "@имя: 3–32 символа, латиница, цифры и _"
  if (name === cleanLogin(login)) return "Логин для входа должен отличаться от @имени — иначе его будут знать все"
  if (password.length < MIN_PASSWORD_LENGTH) return `Пароль не короче ${MIN_PASSWORD_LENGTH} символов`
  if (password !== repeat) return "Пароли не совпадают"
  // In the app an empty e-mail passes, but one that was begun, such as "anna@", has to be
  // complete.
  if ((web || mail) && !EMAIL_RE.test(mail)) return "Укажите почту вида anna@example.com"
  if (web && !terms) return "Примите пользовательское соглашение и политику конфиденциальности"
  return ""
}

const LETTERS = "0123456789abcdefghijklmnopqrstuvwxyz"

/**
 * Gives "u" and seven characters, each a random number modulo 36: 37 gives index 1, "1". Eight
 * characters from this alphabet satisfy `USERNAME_RE`.
 */
export function randomUsername(): string {
  const random = crypto.getRandomValues(new Uint32Array(7))
  return `u${Array.from(random, (n) => LETTERS[n % LETTERS.length]).join("")}`
}
