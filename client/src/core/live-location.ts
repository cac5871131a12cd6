import type { ServerTime } from "@contract/common.ts"
import type { ChatKey } from "./chat-keys.ts"

const todo = (): never => {
  throw new Error("not built yet")
}

export interface LiveSharer {
  emit(event: string, payload: unknown): void
  getKey(chatId: number): Promise<ChatKey | null>
}

/** From now on this device sends its position for that message, until the time is over. */
export const startLiveLocation = (_chatId: number, _messageId: number, _until: ServerTime): void => todo()
export const stopLiveLocation = (_messageId: number, _options?: { quiet?: boolean }): void => todo()
export const isSharingLiveHere = (_messageId: number): boolean => todo()
/** The listener runs when the set of messages this device shares changes. */
export const subscribeLiveSharing = (_listener: () => void): (() => void) => todo()
/** Run by the session store while someone is signed in. */
export const runLiveSharer = (_sharer: LiveSharer): (() => void) => todo()
