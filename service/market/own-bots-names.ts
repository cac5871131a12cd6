import { usernameFor } from "../account/handles.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

/** The bot's @name, if it is free. */
export function botNameFor(app: Service, value: unknown): string {
  const username = usernameFor(app, value, "")
  if (!/^\w{5,32}$/.test(username) || !username.endsWith("bot")) {
    throw badInput("@имя бота: 5–32 символа, латиница, цифры и _, в конце bot")
  }
  return username
}
