import type { Chat } from "@contract/chat.ts"
import { useState } from "react"
import { useStore } from "zustand"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, Row, SearchField, Sheet } from "@/core/ui/kit.ts"
import { useOpenScreen } from "../../model/open-screen.ts"
import { endSelection } from "../../model/selection.ts"
import { chatFace } from "../../shared/chat-face.ts"
import type { ChatMessage } from "../../shared/message.ts"
import { forwardMessages } from "./forward-messages.ts"
import css from "./selection.module.css"

const takesMessages = ({ type, can_post, blocked, blocked_by, peer }: Chat) =>
  !blocked && !blocked_by && (type !== "channel" || can_post) && !(type === "bot" && peer?.username === "vellomirk")

/** Asks where the messages go. */
export function ForwardSheet() {
  const messages = useStore(useOpenScreen().tools, ({ forwarding }) => forwarding)
  return messages && <OpenSheet messages={messages} />
}

function OpenSheet({ messages }: { messages: ChatMessage[] }) {
  const screen = useOpenScreen()
  const { tools, chatId } = screen
  const chats = useApp((app) => app.chats)
  const close = () => tools.setState({ forwarding: null })
  const pick = (chat: Chat) => {
    close()
    endSelection(tools)
    void forwardMessages(screen, messages, chat)
  }
  return (
    <Sheet open tall title="Переслать в…" onClose={close}>
      <ForwardPicker chats={chats.filter((chat) => chat.id !== chatId && takesMessages(chat))} onPick={pick} />
    </Sheet>
  )
}

function kindOf({ type, peer }: Chat): string | undefined {
  if (type === "group") return "Группа"
  if (type === "channel") return "Канал"
  return type === "bot" ? "Бот" : peer?.username && `@${peer.username}`
}

function ForwardPicker({ chats, onPick }: { chats: Chat[]; onPick: (chat: Chat) => void }) {
  const [text, setText] = useState("")
  const query = text.trim().toLowerCase()
  const found = chats.filter(({ name, peer }) => `${name}\n${peer?.username ?? ""}`.toLowerCase().includes(query))
  return (
    <>
      <SearchField text={text} onChange={setText} placeholder="Поиск по чатам" autoFocus />
      {found.length > 0 ? (
        <div className={`list ${css.chats}`}>
          {found.map((chat) => (
            <Row
              key={chat.id}
              left={<Avatar user={chatFace(chat)} size={42} />}
              title={chat.name}
              sub={kindOf(chat)}
              onClick={() => onPick(chat)}
            />
          ))}
        </div>
      ) : (
        <Empty icon="search" title="Ничего не найдено" />
      )}
    </>
  )
}
