/*
 * Picks the unread texts that may go to the server, asks for consent and requests the summary. The
 * consent is a separate step that the caller has to take first: summarizeUnread sends without
 * asking.
 */
import type { SummarizeReply } from "@contract/message.ts"
import { api } from "@/core/net/api.ts"
import { askOnce } from "../../model/ask-once.ts"

export interface SummaryItem {
  name: string
  text: string
}

/** Characters of all texts together. */
const SUMMARY_TEXT_BUDGET = 6000
const LONGEST_TEXT = 1500
const LONGEST_NAME = 40

export const askSummaryConsent = () =>
  askOnce("sum", {
    title: "Пересказать непрочитанное?",
    text: "Тексты непрочитанных сообщений этой группы уйдут на сервер Vellomirk — там их перескажет наша программа. Для пересказа сервер видит текст этих сообщений, хотя обычно они зашифрованы и серверу недоступны. Ни сообщения, ни пересказ не сохраняются и никому не передаются. Пересказ может ошибаться — важное проверяйте в самих сообщениях. Спросим один раз.",
    confirmLabel: "Пересказать",
  })

/** The newest ones that fit, in the order of the chat. */
export function itemsToSummarize(items: readonly SummaryItem[]): SummaryItem[] {
  const taken: SummaryItem[] = []
  let length = 0
  // Walks from the newest back, so it is the oldest texts that are dropped when the budget runs
  // out; the final reverse restores the order.
  for (const { name, text: whole } of items.toReversed()) {
    // Checked before a text is added, so the total may overshoot: at 5999 characters one more text
    // of 1500 still goes in.
    if (length >= SUMMARY_TEXT_BUDGET) break
    const text = whole.slice(0, LONGEST_TEXT)
    if (!text.trim()) continue
    taken.push({ name: name.slice(0, LONGEST_NAME), text })
    length += text.length
  }
  return taken.reverse()
}

export async function summarizeUnread(
  chatId: number,
  items: readonly SummaryItem[],
  signal?: AbortSignal,
): Promise<string> {
  const body = { chat_id: chatId, messages: itemsToSummarize(items) }
  // A reply without a summary becomes an empty string.
  const { summary = "" } = await api<Partial<SummarizeReply>>("/api/summarize", { method: "POST", body, signal })
  return summary.trim()
}
