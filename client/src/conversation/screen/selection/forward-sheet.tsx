/*
 * Lets the person choose a chat to forward messages to. The messages wait in the tools store as
 * `forwarding`, and the sheet is open while that field is set. Choosing a chat clears the field
 * and the selection, then starts the sending, which goes on after the sheet has gone.
 */
import type { Chat } from "@contract/chat.ts"
import { useStore } from "zustand"
import { useApp } from "@/core/session/use-app.ts"
import { Sheet } from "@/core/ui/kit.ts"
import { ChatChoices } from "@/social/shared/chat-choices.tsx"
import { useOpenScreen } from "../../model/open-screen.ts"
import { endSelection } from "../../model/selection.ts"
import { takesMessages } from "../../shared/chat-rights.ts"
import type { ChatMessage } from "../../shared/message.ts"
import { forwardMessages } from "./forward-messages.ts"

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
  // The messages were captured by this render, so clearing the store first does not take them from
  // `forwardMessages`. That function tells its own failures, so its promise is not awaited.
  const pick = (chat: Chat) => {
    close()
    endSelection(tools)
    void forwardMessages(screen, messages, chat)
  }
  return (
    <Sheet open tall title="Переслать в…" onClose={close}>
      <ChatChoices
        chats={chats.filter((chat) => chat.id !== chatId && takesMessages(chat))}
        placeholder="Поиск по чатам"
        subOf={kindOf}
        autoFocus
        onPick={pick}
      />
    </Sheet>
  )
}

/**
 * The line under a chat's name. A chat that is no group, channel or bot shows the peer's username,
 * or nothing if there is none.
 */
function kindOf({ type, peer }: Chat): string | undefined {
  if (type === "group") return "Группа"
  if (type === "channel") return "Канал"
  return type === "bot" ? "Бот" : peer?.username && `@${peer.username}`
}
