import type { UserRecord } from "../base/accounts.ts"
import { badInput, forbidden, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"
import { reachable } from "../chats/new-chats.ts"
import { isBlocked } from "../people/blocks.ts"

/** Somebody who can be sent money and gifts. Both carry words, so a block stops them. */
export function receiverOf(app: Service, from: UserRecord, to: UserRecord | undefined): UserRecord {
  if (!to || to.is_bot) throw notFound("Пользователь не найден")
  if (to.id === from.id) throw badInput("Себе отправить нельзя")
  if (isBlocked(app, from.id, to.id)) throw forbidden("Вы заблокировали этого пользователя")
  return reachable(app, from.id, to.id)
}
