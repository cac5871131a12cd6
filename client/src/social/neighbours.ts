import type { Chat } from "@contract/chat.ts"
import type { P2pOverview } from "@contract/p2p.ts"

// What the chat list uses of parts that this client doesn't have yet. Each takes its place here when it lands.

export interface ChatFolder {
  id: string
  name: string
  /** In the order in which they were added. */
  chats: number[]
}

const NO_FOLDERS: readonly ChatFolder[] = []
export const useFolders = () => NO_FOLDERS

/** May the user choose when the chat's messages delete themselves? */
export const canSetTtl = (_chat: Chat) => false

export const reportTargetForChat = (_chat: Chat, _messages: never[], _myId: number): unknown => null

/** Own deals with something new in them. */
export const countP2pUnread = (_overview: P2pOverview) => 0
