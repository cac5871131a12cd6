/*
 * Draws the line above the unread messages and, when there are many in a group or channel, a
 * button that has them summarized. Pressing it finds the anchor among the loaded messages, asks
 * for consent and turns everything from there on into pairs of name and text. Storing these pairs
 * opens the sheet, which requests the summary and closes itself on a failure or an empty answer.
 */
import { useEffect, useState } from "react"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { Sheet, Spinner } from "@/core/ui/kit.ts"
import { type MessageId, useOpenScreen } from "../../model/open-screen.ts"
import { copyableText } from "../../shared/copy-text.ts"
import css from "./message-block.module.css"
import { askSummaryConsent, type SummaryItem, summarizeUnread } from "./summary.ts"

/** So many unread messages take long to read: the divider offers a summary of them. */
const SUMMARY_MIN_UNREAD = 15

interface Props {
  /** The first of them. */
  anchor: MessageId
  /** How many there were when the chat was opened. */
  unread: number
}

export function UnreadDivider({ anchor, unread }: Props) {
  const { app, conversation, chat } = useOpenScreen()
  const { type, name: chatName } = chat()
  // Null while the sheet is closed. Each press that goes through stores a new array, and closing
  // drops it.
  const [items, setItems] = useState<SummaryItem[] | null>(null)
  const canRetell = (type === "group" || type === "channel") && unread >= SUMMARY_MIN_UNREAD

  const retell = async () => {
    const { messages } = conversation.getState()
    const first = messages.findIndex(({ id }) => id === anchor)
    // The index belongs to the array read above, so both are used together after the wait for
    // consent. An anchor that isn't loaded ends it before anything is asked.
    if (first < 0 || !(await askSummaryConsent())) return
    const { user } = app.getState()
    setItems(
      messages.slice(first).map((message) => {
        const { display_name, username } = message.sender
        // The reader's own messages are in the range too. Empty names are passed over like missing
        // ones, down to the chat's name.
        const name = message.sender_id === user.id ? user.display_name || "Я" : display_name || username || chatName
        return { name, text: copyableText(message) }
      }),
    )
  }
  return (
    <div id="unread-sep" className={css.unread}>
      <span>Непрочитанные сообщения</span>
      {canRetell && (
        <button type="button" onClick={() => void retell()}>
          Что я пропустил?
        </button>
      )}
      {items && <SummarySheet items={items} unread={unread} onClose={() => setItems(null)} />}
    </div>
  )
}

interface SheetProps {
  items: SummaryItem[]
  /**
   * Only for the waiting line: the number of texts sent can be lower, as blank ones and those
   * beyond the budget are left out.
   */
  unread: number
  onClose: () => void
}

function SummarySheet({ items, unread, onClose }: SheetProps) {
  const { chatId, toast } = useOpenScreen()
  const { data: summary, error } = useLoad((signal) => summarizeUnread(chatId, items, signal), [chatId, items])
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once
  useEffect(() => {
    // While loading, the summary is undefined and not "", so the sheet stays open. An empty
    // summary closes it without a word, a failure with a toast.
    if (error) tellFailure(toast, error)
    if (error || summary === "") onClose()
  }, [error, summary])
  return (
    <Sheet open title="Что я пропустил?" onClose={onClose}>
      {summary ? (
        <>
          <p className={css.summary}>{summary}</p>
          <p className="hint">
            Пересказ сделала программа на сервере Vellomirk — она может ошибаться. Важное проверяйте в самих сообщениях.
          </p>
        </>
      ) : (
        <div className={css.wait} role="status">
          <Spinner />
          Читаем {unread} сообщений… обычно до минуты
        </div>
      )}
    </Sheet>
  )
}
