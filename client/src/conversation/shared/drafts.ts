import { readKey, writeKey } from "@/core/base/storage.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"

const textKey = (chatId: number) => `vm_draft_${chatId}`
const replyKey = (chatId: number) => `vm_draft_reply_${chatId}`

/** What a full disk didn't take. */
const unsaved = new Map<number, string>()
onAccountWipe(() => unsaved.clear())

export const getDraft = (chatId: number): string => unsaved.get(chatId) ?? readKey(textKey(chatId)) ?? ""

/** Kept as typed; a blank text removes it. */
export function setDraft(chatId: number, text: string): void {
  if (writeKey(textKey(chatId), text.trim() ? text : null)) unsaved.delete(chatId)
  else unsaved.set(chatId, text)
}

/** Below what is typed there already. */
export function addToDraft(chatId: number, text: string): void {
  const typed = getDraft(chatId)
  setDraft(chatId, typed ? `${typed}\n${text}` : text)
}

/** Id of the message that the draft answers. */
export const getDraftReply = (chatId: number): number | null => Number(readKey(replyKey(chatId))) || null

/** A message that the server doesn't have yet is not kept. */
export const setDraftReply = (chatId: number, id: unknown) =>
  void writeKey(replyKey(chatId), typeof id === "number" ? String(id) : null)
