import { badInput, notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

interface BlockRecord {
  /** "<who blocks>:<who is blocked>" */
  id: string
  by_id: number
  user_id: number
  at: string
}

const blocksOf = ({ state }: Service) => state.table<BlockRecord>("blocks")

export const isBlocked = (app: Service, byId: number, userId: number) =>
  blocksOf(app).get(`${byId}:${userId}`) !== undefined

/** Newest first. */
export const blockedBy = (app: Service, userId: number): number[] =>
  blocksOf(app)
    .filter((block) => block.by_id === userId)
    .map((block) => block.user_id)
    .reverse()

/** Adds or lifts a block; false when nothing changed. */
export function setBlock(app: Service, byId: number, userId: number, on: boolean): boolean {
  if (isBlocked(app, byId, userId) === on) return false
  if (!on) blocksOf(app).remove(`${byId}:${userId}`)
  else {
    if (byId === userId) throw badInput("Себя заблокировать нельзя")
    if (!app.accounts.users.get(userId)) throw notFound("Пользователь не найден")
    blocksOf(app).put({ id: `${byId}:${userId}`, by_id: byId, user_id: userId, at: app.clock.stamp() })
  }
  return true
}
