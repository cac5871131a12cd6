import { badInput, notFound } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"

interface BlockRecord {
  /** "<who blocks>:<who is blocked>" */
  id: string
  by_id: number
  user_id: number
  at: string
}

const blocks = shared(({ state }) => {
  const table = state.table<BlockRecord>("blocks")
  return { table, by: table.index((block) => block.by_id) }
})

export const isBlocked = (app: Service, byId: number, userId: number) =>
  blocks(app).table.get(`${byId}:${userId}`) !== undefined

export const isBlockedBetween = (app: Service, userId: number, otherId: number) =>
  isBlocked(app, userId, otherId) || isBlocked(app, otherId, userId)

/** Newest first. */
export const blockedBy = (app: Service, userId: number): number[] =>
  blocks(app)
    .by(userId)
    .map((block) => block.user_id)
    .reverse()

/** Adds or lifts a block; false when nothing changed. */
export function setBlock(app: Service, byId: number, userId: number, on: boolean): boolean {
  if (isBlocked(app, byId, userId) === on) return false
  if (!on) blocks(app).table.remove(`${byId}:${userId}`)
  else {
    if (byId === userId) throw badInput("Себя заблокировать нельзя")
    if (!app.accounts.users.get(userId)) throw notFound("Пользователь не найден")
    blocks(app).table.put({ id: `${byId}:${userId}`, by_id: byId, user_id: userId, at: app.clock.stamp() })
  }
  return true
}
