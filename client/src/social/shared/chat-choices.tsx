/*
 * Lists chats under a search field and hands the tapped one to `onPick`, keeping no choice of its
 * own. The rows are worked out anew from `chats` and the typed text at each render. An empty
 * result tells a search without a match from having no chats at all.
 */
import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import { Avatar, Empty, Row, SearchField } from "@/core/ui/kit.ts"
import css from "./chat-choices.module.css"

interface Props {
  chats: readonly Chat[]
  placeholder: string
  onPick: (chat: Chat) => void
  /**
   * Gives the second line of a row; without it there is none.
   */
  subOf?: (chat: Chat) => string | undefined
  autoFocus?: boolean
  /** How many are shown at most. */
  most?: number
}

/** Chats to choose one of, with a search by name. */
export function ChatChoices({ chats, placeholder, onPick, subOf, autoFocus, most = 200 }: Props) {
  const [text, setText] = useState("")
  const wanted = text.trim().toLowerCase()
  // The line break keeps a match from running from the name into the username. A chat without its
  // own username is found by its peer's. Cutting comes last, so a chat beyond `most` appears once
  // the search is narrow enough.
  const found = chats
    .filter(({ name, username, peer }) => `${name}\n${username ?? peer?.username ?? ""}`.toLowerCase().includes(wanted))
    .slice(0, most)
  return (
    <>
      <SearchField text={text} onChange={setText} placeholder={placeholder} autoFocus={autoFocus} />
      {found.length > 0 ? (
        <div className={`list ${css.found}`}>
          {found.map((chat) => (
            <Row
              key={chat.id}
              left={<Avatar user={chatFace(chat)} size={42} />}
              title={chat.name}
              sub={subOf?.(chat)}
              onClick={() => onPick(chat)}
            />
          ))}
        </div>
      ) : chats.length > 0 ? (
        <Empty icon="search" title="Ничего не найдено" />
      ) : (
        <Empty title="Отправить пока некому" text="Здесь появятся другие ваши чаты и группы." />
      )}
    </>
  )
}
