import { useApp } from "@/core/session/use-app.ts"
import { Icon, IconBtn } from "@/core/ui/kit.ts"
import { useChat, useOpenScreen } from "../model/open-screen.ts"
import { previewText } from "../shared/preview-text.ts"
import css from "./composer-panel.module.css"
import { useComposer } from "./composer-state.ts"

/** What is answered or changed. */
export function ReplyStrip() {
  const { composer } = useOpenScreen()
  const { replyTarget, edited } = useComposer((state) => ({ replyTarget: state.replyTarget, edited: state.edited }))
  const chatName = useChat((chat) => chat.name)
  const myId = useApp((app) => app.user.id)
  const message = edited ?? replyTarget
  if (!message) return null

  const isOwn = message.sender_id === myId
  const name = message.sender?.display_name || chatName
  const title = edited ? "Редактирование" : isOwn ? "Ответ на своё сообщение" : `Ответ ${name}`
  const hint = message.payload.t === "text" ? "" : "Добавьте подпись"
  const cancel = () => {
    composer.cancelReplyOrEdit()
    composer.takeKeyboard()
  }
  return (
    <div className={css.strip}>
      <Icon name={edited ? "edit" : "reply"} size={20} />
      <div className={css.quote}>
        <b>{title}</b>
        <span>{edited ? edited.payload.text || hint : previewText(message)}</span>
      </div>
      <IconBtn name="close" size={18} title="Отмена" onClick={cancel} />
    </div>
  )
}
