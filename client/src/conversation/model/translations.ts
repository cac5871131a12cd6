/*
 * Translates a message into Russian on demand and keeps the result in the row marks of the open
 * screen. The same press works both ways: with a valid translation or a running request it removes
 * the mark, otherwise it asks for consent, marks the row busy and calls the server. The translated
 * text is stored along with the answer, which is how an edit makes it invalid.
 */
import type { TranslateReply } from "@contract/message.ts"
import { api } from "@/core/net/api.ts"
import { copyableText } from "../shared/copy-text.ts"
import type { ChatMessage } from "../shared/message.ts"
import { askOnce } from "./ask-once.ts"
import type { OpenScreen, RowMarks } from "./open-screen.ts"

export interface Translation extends TranslateReply {
  /** What was translated. */
  of: string
}

const mayTranslate = () =>
  askOnce("translate", {
    title: "Перевести сообщение?",
    text: "Для перевода текст этого сообщения уйдёт через сервер Vellomirk в переводчик Google. Сервер его не сохраняет. Другие сообщения не трогаются. Спросим один раз.",
    confirmLabel: "Перевести",
  })

/** What stands below a message. Once that was edited, the translation says something else than the text above it. */
export function translationOf(message: ChatMessage, { [message.id]: known }: RowMarks["translations"]) {
  // Busy has no text to compare, so it counts whatever the message says by now.
  return known && (known === "busy" || known.of === copyableText(message)) ? known : undefined
}

/** Shows the message in Russian too, or takes its translation away again. */
export async function toggleTranslation({ rows, toast }: OpenScreen, message: ChatMessage): Promise<void> {
  const { id } = message
  const marks = () => rows.getState().translations
  // Without an argument it removes the mark. The marks are read afresh each time, so what other
  // rows gained during a request survives.
  const mark = (translation?: "busy" | Translation) => {
    const { [id]: _, ...others } = marks()
    rows.setState({ translations: translation ? { ...others, [id]: translation } : others })
  }
  if (translationOf(message, marks())) return mark()
  if (!(await mayTranslate())) return
  mark("busy")
  const text = copyableText(message)
  try {
    const reply = await api<TranslateReply>("/api/translate", { method: "POST", body: { text, to: "ru" } })
    // Pressed again during the wait, the mark is gone and the late answer must not bring it back.
    if (marks()[id] !== "busy") return
    if (reply.from === "ru") toast("Сообщение уже на русском")
    mark(reply.from === "ru" ? undefined : { ...reply, of: text })
  } catch (error) {
    mark()
    throw error
  }
}
