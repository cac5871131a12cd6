import type { Chat } from "@contract/chat.ts"
import { useEffect, useRef, useState } from "react"
import { useOffline } from "@/core/hooks/use-offline.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Screen, useToast } from "@/core/ui/kit.ts"
import { ComposerPanel } from "../composer/composer-panel.tsx"
import { useConversation } from "../engine/use-conversation.ts"
import { GroupCallBar, LiveBar, RequestsBar } from "./activity-bars.tsx"
import { ChatHeaderButtons, ChatIdentity } from "./chat-header.tsx"
import { ChatSheets, type OpenSheet } from "./chat-sheets.tsx"
import css from "./conversation-screen.module.css"
import { createOpenScreen } from "./create-open-screen.ts"
import { FooterBar, useHasComposer } from "./footer-bar.tsx"
import type { GroupCallView, StartCall } from "./group-call.ts"
import { MessageList } from "./message-list.tsx"
import { MessageMenu } from "./message-menu.tsx"
import { OpenScreenContext } from "./open-screen.ts"
import { PeerKeyBanner } from "./peer-key-banner.tsx"
import { PinnedBar } from "./pinned-bar.tsx"
import { Place } from "./places.tsx"
import { ScamBanner } from "./scam-banner.tsx"
import { useLive } from "./use-live.ts"
import { useNoDrops } from "./use-no-drops.ts"
import { WalkStrip } from "./walk-strip.tsx"

export interface ConversationScreenProps {
  chat: Chat
  onBack: () => void
  /** Missing while this client can't call: the buttons are missing with it. */
  onCall?: StartCall
  /** The group call engine's value. */
  groupCall: unknown
}

/** One open chat. Mounted anew for every chat. */
export function ConversationScreen({ chat, onBack, onCall, groupCall }: ConversationScreenProps) {
  const app = useAppStore()
  const toast = useToast()
  const [atBottom] = useState({ current: true })
  const conversation = useConversation(chat, atBottom)
  const [screen] = useState(() => createOpenScreen({ app, chat, conversation, toast, atBottom }))
  const [sheet, setSheet] = useState<OpenSheet | null>(null)
  const offline = useOffline()
  const live = useLive(chat)
  useNoDrops()

  const { rooms, call } = (groupCall ?? {}) as GroupCallView
  const room = chat.type === "group" ? rooms?.[chat.id] : undefined
  const calls = { room, start: onCall, inThisCall: call?.chat_id === chat.id }

  // The history was withheld until now.
  const banned = Boolean(chat.banned)
  const wasBanned = useRef(banned)
  useEffect(() => {
    if (wasBanned.current && !banned) void conversation.reloadFromScratch()
    wasBanned.current = banned
  }, [banned, conversation])

  return (
    <OpenScreenContext value={screen}>
      <Screen
        className={css.screen}
        bodyClass="col"
        onBack={onBack}
        left={<ChatIdentity offline={offline} onOpen={setSheet} />}
        right={<ChatHeaderButtons calls={calls} isLive={live !== null} onOpen={setSheet} />}
        footer={<Footer />}
      >
        <Place name="selection" />
        {offline && (
          <div className={css.offline} role="status">
            Соединение… ожидаем сеть
          </div>
        )}
        <PeerKeyBanner infoOpen={sheet === "info"} onOpen={setSheet} />
        <ScamBanner />
        <Place name="search" />
        <WalkStrip />
        <PinnedBar />
        <RequestsBar onOpen={setSheet} />
        <GroupCallBar calls={calls} />
        <LiveBar live={live} onOpen={setSheet} />
        <Place name="topics" />
        <MessageList />
      </Screen>
      <MessageMenu />
      <ChatSheets sheet={sheet} calls={calls} isLive={live !== null} onOpen={setSheet} onLeft={onBack} />
    </OpenScreenContext>
  )
}

function Footer() {
  return useHasComposer() ? <ComposerPanel /> : <FooterBar />
}
