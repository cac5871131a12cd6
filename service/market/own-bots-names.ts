/*
 * Accepts names of 5 to 32 word characters ending in "bot", then leaves the remaining checks and
 * the result to usernameFor.
 */
import { usernameFor } from "../account/handles.ts"
import { badInput } from "../base/failure.ts"
import { nameOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"

/** The bot's @name, if it is free. */
export function botNameFor(app: Service, value: unknown): string {
  if (!/^\w{2,29}bot$/.test(nameOf(value))) {
    throw badInput("@имя бота: 5–32 символа, латиница, цифры и _, в конце bot")
  }
  return usernameFor(app, value, "")
}
