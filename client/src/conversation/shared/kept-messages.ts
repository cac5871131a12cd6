import type { Message } from "@contract/message.ts"
import { idb } from "@/core/vault/local-db.ts"
import { noTrace } from "@/core/vault/lock-config.ts"

const PRESS_MS = 1000

let ahead: { chatId: number; at: number; rows: Promise<Message[]> } | null = null

const read = async (chatId: number) =>
  noTrace() ? [] : ((await idb.get<Message[]>("messages", chatId).catch(() => null)) ?? [])

/** The chat is being pressed: what this device keeps of it is there when the finger lifts. */
export function readAhead(chatId: number): void {
  ahead = { chatId, at: Date.now(), rows: read(chatId) }
}

/** The newest messages of the chat as this device keeps them. */
export function keptMessages(chatId: number): Promise<Message[]> {
  const pressed = ahead
  ahead = null
  return pressed?.chatId === chatId && Date.now() - pressed.at < PRESS_MS ? pressed.rows : read(chatId)
}
