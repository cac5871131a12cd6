import type { Chat } from "@contract/chat.ts"

/** What a complaint is about. */
export interface ReportTarget {
  kind: string
}

export const reportTargetForChat = (_chat: Chat, _messages: never[], _myId: number): ReportTarget | null => null
