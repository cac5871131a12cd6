import type { ScheduledMessage } from "@contract/scheduled.ts"
import { type ApiError, newSendId } from "@/core/net/api.ts"
import { isAnswered, oneEffect } from "@/core/net/one-effect.ts"
import { fromServiceTime } from "@/core/net/service-clock.ts"
import { readDraft, writeDraft } from "@/core/vault/drafts.ts"
import { chatMemory } from "./chat-memory.ts"
import type { OpenScreen } from "./open-screen.ts"
import { sendTimeLabel } from "./send-time.ts"

/** Of each chat, until the page goes, as the files themselves: after a lost answer none is scheduled twice. */
const effects = chatMemory(() => oneEffect())

/** The same for words. They come back after a reload, and so does the send id of their last try. */
async function oneText<T>(chatId: number, words: unknown[], schedule: (sendId: string) => Promise<T>): Promise<T> {
  const key = `vm_draft_later_${chatId}`
  const start = `${JSON.stringify(words)} `
  const kept = readDraft(key)
  const sendId = kept?.startsWith(start) ? kept.slice(start.length) : newSendId()
  writeDraft(key, start + sendId)
  const forget = () => writeDraft(key, null)
  try {
    const result = await schedule(sendId)
    forget()
    return result
  } catch (error) {
    if (isAnswered(error as ApiError)) forget()
    throw error
  }
}

/** Hands what is written and chosen to the service, for that time. It stays in the message field until it is taken. */
export async function sendLater(screen: OpenScreen, date: Date): Promise<void> {
  const { chatId, chat, conversation, composer, attachments, toast } = screen
  const { items, once } = attachments.getState()
  if (once && items.length === 1 && !chat().saved) {
    throw new Error("Фото и видео на один просмотр отправляются сразу — выключите «1», чтобы отложить")
  }
  const effect = effects(chatId)
  const { caption, mentions, mentionAll, ...reply } = composer.readWords()
  const clearField = () => {
    // The person may have gone on writing meanwhile.
    if (composer.readWords().caption === caption) composer.dropWords(composer.takeWords())
  }

  let scheduled: ScheduledMessage | undefined
  if (items.length === 0) {
    const preview = composer.link.cardFor(caption)
    scheduled = await oneText(chatId, [caption, reply.replyToId], (sendId) =>
      conversation.scheduleText(caption, date, { ...reply, mentions, mentionAll, preview, sendId }),
    )
    clearField()
  }
  for (const [index, { id, file }] of items.entries()) {
    const words = index === 0 ? { caption, mentions, mentionAll } : {}
    scheduled = await effect([id, words], (sendId) =>
      conversation.scheduleFile(file, date, { ...reply, ...words, sendId }),
    )
    // Chosen again after a failure of the next one, it would go out twice.
    attachments.removeDraftItem(id)
    if (index === 0) clearField()
  }
  if (scheduled) toast(`Отправится ${sendTimeLabel(fromServiceTime(scheduled.send_at))}`, "success")
}
