/*
 * Shows the bar for chosen messages, with copying, forwarding and deleting. It is present while
 * the tools store holds `selected`, and ending the selection removes it. Copying is done here;
 * forwarding only puts the messages into the store as `forwarding`, and deleting opens a sheet
 * kept in local state. Buttons depend on the whole choice: one message with text is enough for
 * copying, but forwarding needs every message to allow it.
 */
import { useEffect, useState } from "react"
import { useStore } from "zustand"
import { parseServerTime } from "@/core/base/dates.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { IconBtn } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import type { Selected } from "../../model/message-tools.ts"
import { useChatFlags, useMessageList, useOpenScreen } from "../../model/open-screen.ts"
import { canForward, countMessages, dropGone, endSelection, selectedMessages } from "../../model/selection.ts"
import { copyableText } from "../../shared/copy-text.ts"
import type { ChatMessage } from "../../shared/message.ts"
import { previewText } from "../../shared/preview-text.ts"
import { DeleteSheet } from "./delete-sheet.tsx"
import css from "./selection.module.css"

const MOMENT = { day: "2-digit", month: "2-digit", hour: "2-digit", minute: "2-digit" } as const

/** As it is pasted elsewhere: who said it, when and what. */
function quoted(message: ChatMessage, author: string): string {
  // Gives a heading such as "Анна, [05.03, 14:07]" with the text on the next line. A time that
  // cannot be parsed leaves the brackets empty, and a message without copyable text is described
  // by its preview.
  const time = parseServerTime(message.created_at)?.toLocaleString("ru-RU", MOMENT) ?? ""
  return `${author}, [${time}]\n${copyableText(message) || previewText(message)}`
}

/** What can be done with the chosen messages. */
export function SelectionBar() {
  const selected = useStore(useOpenScreen().tools, (state) => state.selected)
  return selected && <OpenBar selected={selected} />
}

function OpenBar({ selected }: { selected: Selected }) {
  const screen = useOpenScreen()
  const { tools, toast, app } = screen
  const { isChannel, isAdmin } = useChatFlags()
  const [deleting, setDeleting] = useState(false)
  const messages = selectedMessages(selected)
  const end = () => void endSelection(tools)
  useDismiss(LEVELS.screen, end)

  const loaded = useMessageList()
  // Runs again whenever the loaded list changes, so that the selection is held against the
  // messages that still exist.
  useEffect(() => dropGone(tools, loaded), [tools, loaded])

  const copy = async () => {
    const myId = app.getState().user.id
    // A sender with an empty display name is quoted under the name of the chat.
    const author = ({ sender_id, sender }: ChatMessage) =>
      sender_id === myId ? "Вы" : sender.display_name || screen.chat().name
    // A blank line parts the messages, since each one already takes two lines or more.
    const text = messages.map((message) => quoted(message, author(message))).join("\n\n")
    await copyAndTell(toast, text)
    // Comes after the copying, so if that throws, the selection is kept.
    end()
  }
  return (
    <div className={css.bar}>
      <IconBtn name="close" title="Отменить выбор" onClick={end} />
      <b role="status">{countMessages(messages.length)}</b>
      {messages.some(copyableText) && <IconBtn name="copy" title="Копировать" onClick={() => void copy()} />}
      {messages.every((message) => canForward(message, screen.chat())) && (
        <IconBtn name="forward" title="Переслать" onClick={() => tools.setState({ forwarding: messages })} />
      )}
      {(!isChannel || isAdmin) && <IconBtn name="trash" title="Удалить" danger onClick={() => setDeleting(true)} />}
      {deleting && <DeleteSheet messages={messages} onClose={() => setDeleting(false)} />}
    </div>
  )
}
