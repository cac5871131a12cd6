import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure } from "../base/failure.ts"
import { nameOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { channelByName } from "../chats/channel-access.ts"
import { findPromo } from "./invitations.ts"

const USERNAME = /^[a-z0-9_]{3,32}$/
const LOGIN = /^[a-z0-9_.-]{3,32}$/
// The client puts the official seal on every name that begins like this.
const PRODUCT = /^vellomi?rk/

const SAME = "Логин для входа должен отличаться от @имени — иначе его будут знать все"
const taken = (text: string) => new Failure(409, text, "TAKEN")

/** The @name, if this person may take it. */
export function usernameFor(app: Service, value: unknown, login: string, user?: UserRecord): string {
  const username = nameOf(value)
  if (!USERNAME.test(username)) throw badInput("@имя: 3–32 символа, латиница, цифры и _")
  if (username === login) throw badInput(SAME)
  if (PRODUCT.test(username) && !user?.staff)
    throw taken("Имена, которые начинаются с vellomirk, оставлены за командой")
  const holder = app.accounts.byUsername(username)
  const promo = findPromo(app, username)
  // A channel called like a person would take over their mentions, and a promo code whoever they invite.
  if ((holder && holder !== user) || channelByName(app, username) || (promo && promo.owner_id !== user?.id))
    throw taken("Это @имя уже занято")
  return username
}

/** The secret login, if this person may take it. */
export function loginFor(app: Service, value: unknown, username: string, userId?: number): string {
  const login = String(value ?? "")
    .trim()
    .toLowerCase()
  if (!LOGIN.test(login)) throw badInput("Логин: 3–32 символа, латиница, цифры, _ . -")
  if (login === username) throw badInput(SAME)
  const holder = app.accounts.byLogin(login)
  if (holder && holder.id !== userId) throw taken("Этот логин уже занят")
  return login
}
