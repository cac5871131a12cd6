/*
 * Offers a link in three ways: copied, handed to the system's share dialog, or placed in the
 * message field of a chat. Copying takes the bare `url`, while the other two use `message`, which
 * has the optional text before it. The sheet closes itself only after one of them went through.
 */
import type { Chat } from "@contract/chat.ts"
import { isChatAdmin } from "@/conversation/shared/chat-rights.ts"
import { takeField } from "@/conversation/shared/drafts.ts"
import { raise } from "@/core/base/window-events.ts"
import { canShare, shareText } from "@/core/native/share.ts"
import { newSendId } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { copyAndTell, LINK_NOT_COPIED } from "@/core/ui/copy-and-tell.ts"
import { Row, Sheet, useToast } from "@/core/ui/kit.ts"
import css from "./share-sheet.module.css"
import { ChatChoices } from "./shared/chat-choices.tsx"

interface Props {
  url: string
  title: string
  /** Stands before the link. */
  text?: string
  onClose: () => void
}

/**
 * Limits the rows, not the search: `ChatChoices` filters all the chats first and cuts afterwards.
 */
const MOST_CHATS = 40

/** Copies a link, or hands it on: to other apps, or into the message field of a chat. */
export function ShareSheet({ url, title, text, onClose }: Props) {
  // A channel is offered only to its admins; chats of other types are all offered.
  const chats = useApp((app) => app.chats.filter((chat) => chat.type !== "channel" || isChatAdmin(chat)))
  const toast = useToast()
  const message = text ? `${text}\n${url}` : url

  const copy = async () => {
    if (await copyAndTell(toast, url, "Ссылка скопирована", LINK_NOT_COPIED)) onClose()
  }
  // When sharing doesn't succeed, the link is copied instead, without title or text.
  const share = async () => {
    if (await shareText({ title, text: message })) onClose()
    else await copy()
  }
  // Sends nothing: the person still has to do that in the chat. The field is filled before the
  // event asks for the chat, so the text is there when it opens.
  const put = (chat: Chat) => {
    takeField(chat.id, message, newSendId())
    onClose()
    raise("vm:open-chat", chat.id)
  }
  return (
    <Sheet open tall title="Поделиться" onClose={onClose}>
      <button type="button" className={css.link} onClick={() => void copy()}>
        <code>{url}</code>
      </button>
      <div className="list">
        <Row icon="copy" title="Скопировать ссылку" onClick={() => void copy()} />
        {canShare() && (
          <Row
            icon="share"
            title="Поделиться…"
            sub="Другие приложения: Telegram, WhatsApp, почта"
            onClick={() => void share()}
          />
        )}
      </div>
      <h2 className="section-h">Отправить в чат</h2>
      <ChatChoices chats={chats} placeholder="Кому отправить" most={MOST_CHATS} onPick={put} />
    </Sheet>
  )
}
