import { Layer } from "@/core/ui/kit.ts"
import {
  ChannelInfoSheet,
  ChatActionsSheet,
  ChatInfoSheet,
  GiftPicker,
  JoinRequestsSheet,
  LiveHostScreen,
  LiveViewerScreen,
} from "@/screens.ts"
import { useChat, useChatFlags, useMessages, useOpenScreen } from "../model/open-screen.ts"
import { toggleSelected } from "../model/selection.ts"
import { canInChat } from "../shared/chat-rights.ts"
import { hasServerId } from "../shared/message.ts"
import { type CallsHere, canGoLive, type OpenSheet } from "./header/chat-header.tsx"
import { rowMessages } from "./list/list-entries.ts"
import { reportChat } from "./report-chat.ts"

interface Props {
  sheet: OpenSheet | null
  calls: CallsHere
  isLive: boolean
  onOpen: (sheet: OpenSheet | null) => void
  onLeft: () => void
}

/** The sheets and screens over the chat, one at a time. */
export function ChatSheets(props: Props) {
  const { sheet } = props
  if (!sheet) return null
  if (sheet === "info" || sheet === "stats") return <Info {...props} />
  if (sheet === "actions") return <Actions {...props} />
  return <Other {...props} />
}

function Info({ sheet, calls, onOpen, onLeft }: Props) {
  const { list, tools } = useOpenScreen()
  const chat = useChat((record) => record)
  const { isDirect, isGroup, isChannel } = useChatFlags()
  const { messages, chatKey } = useMessages((state) => ({ messages: state.messages, chatKey: state.chatKey }))
  const InfoSheet = isChannel ? ChannelInfoSheet : ChatInfoSheet
  return (
    <InfoSheet
      chat={chat}
      onClose={() => onOpen(null)}
      onLeft={onLeft}
      initialView={sheet === "stats" ? "stats" : undefined}
      onCall={isDirect || (isGroup && !calls.room) ? calls.start : undefined}
      messages={messages}
      chatKey={chatKey}
      onOpenMedia={(viewer) => tools.setState({ viewer })}
      onSearch={() => tools.setState({ search: "" })}
      onJump={list.jumpTo}
    />
  )
}

function Actions({ calls: { room, start }, isLive, onOpen }: Props) {
  const screen = useOpenScreen()
  const { tools, conversation } = screen
  const chat = useChat((record) => record)
  const { isGroup, isChannel, isDirect, isPersonal, isAdmin, blockState, effectiveGate } = useChatFlags()
  const canVideo = start && (isGroup ? !room : isDirect && !blockState)
  const canVoice = start && isGroup && effectiveGate !== "CHAT_BANNED" && !room && canInChat(chat, "calls")
  const newest = rowMessages(conversation.getState().messages).findLast(
    (message) => hasServerId(message) && message.type !== "system",
  )
  return (
    <ChatActionsSheet
      chat={chat}
      onClose={() => onOpen(null)}
      onSearch={() => tools.setState({ search: "" })}
      onSelect={newest && (() => toggleSelected(tools, newest))}
      onReport={chat.reportable ? () => reportChat(screen) : undefined}
      onGift={isPersonal && !blockState ? () => onOpen("gift") : undefined}
      onVideo={canVideo ? () => start(chat, "video") : undefined}
      onVoice={canVoice ? () => start(chat, "voice") : undefined}
      onLive={(isChannel || isGroup) && isAdmin && !isLive && canGoLive() ? () => onOpen("host") : undefined}
      onStats={isChannel && isAdmin ? () => onOpen("stats") : undefined}
    />
  )
}

function Other({ sheet, onOpen }: Props) {
  const chat = useChat((record) => record)
  const onClose = () => onOpen(null)
  if (sheet === "requests") return <JoinRequestsSheet chat={chat} onClose={onClose} />
  if (sheet === "gift") {
    return chat.peer ? <GiftPicker open peer={chat.peer} chatId={chat.id} onClose={onClose} /> : null
  }
  const LiveScreen = sheet === "host" ? LiveHostScreen : LiveViewerScreen
  return (
    <Layer>
      <LiveScreen chat={chat} onClose={onClose} />
    </Layer>
  )
}
