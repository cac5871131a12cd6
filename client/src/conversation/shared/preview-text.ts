import type { ChatMessage } from "./message.ts"

export function stripHtml(_text: string): string {
  throw new Error("not built yet")
}

export function stripMarkdown(_text: string): string {
  throw new Error("not built yet")
}

/** Photos and videos that can be opened one time. */
export function isViewOnce(_message: Pick<ChatMessage, "meta" | "payload">): boolean {
  throw new Error("not built yet")
}

/** One line for the chat list, quotes and notifications; empty for none. */
export function previewText(_message: Pick<ChatMessage, "meta" | "payload"> | null | undefined): string {
  throw new Error("not built yet")
}
