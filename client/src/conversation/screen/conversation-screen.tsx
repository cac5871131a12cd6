import type { Chat } from "@contract/chat.ts"
import { useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import type { GroupCallView, StartCall } from "@/calls/shared/call-handle.ts"
import { listen } from "@/core/base/window-events.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { useOffline } from "@/core/hooks/use-offline.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Screen, useToast } from "@/core/ui/kit.ts"
import { Comments, ReportSheet } from "@/screens.ts"
import { ComposerPanel } from "../composer/composer-panel.tsx"
import { TextPickBar } from "../composer/text-pick-bar.tsx"
import { useConversation } from "../engine/use-conversation.ts"
import { createOpenScreen } from "../model/create-open-screen.ts"
import { OpenScreenContext, useChat, useOpenScreen } from "../model/open-screen.ts"
import { endSelection } from "../model/selection.ts"
import { MediaLightbox } from "../render/media/media-lightbox.tsx"
import type { MediaBox } from "../shared/media-box.ts"
import { PeerKeyBanner } from "./banners/peer-key-banner.tsx"
import { ScamBanner } from "./banners/scam-banner.tsx"
import { WalkStrip } from "./banners/walk-strip.tsx"
import { BotLayer } from "./bots/bot-layer.tsx"
import { ChatSheets } from "./chat-sheets.tsx"
import css from "./conversation-screen.module.css"
import { FooterBar, useHasComposer } from "./footer-bar.tsx"
import { GroupCallBar, LiveBar, RequestsBar } from "./header/activity-bars.tsx"
import { ChatHeaderButtons, ChatIdentity, type OpenSheet } from "./header/chat-header.tsx"
import { PinnedBar } from "./header/pinned-bar.tsx"
import { useLive } from "./header/use-live.ts"
import { MessageList } from "./list/message-list.tsx"
import { MessageMenu } from "./menu/message-menu.tsx"
import { SearchBar } from "./search/search-bar.tsx"
import { ForwardSheet } from "./selection/forward-sheet.tsx"
import { SelectionBar } from "./selection/selection-bar.tsx"
import { TopicsBar } from "./topics/topics-bar.tsx"

interface ConversationScreenProps {
  chat: Chat
  onBack: () => void
  /** Missing while this client can't call: the buttons are missing with it. */
  onCall?: StartCall
  /** The group call engine's value. */
  groupCall?: GroupCallView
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
  const isMounted = useMounted()
  const live = useLive(chat)

  const { rooms, call } = groupCall ?? {}
  const room = chat.type === "group" ? rooms?.[chat.id] : undefined
  const calls = { room, start: onCall, inThisCall: call?.chat_id === chat.id }

  // A link that was shared into this same chat lies in the message field, which its info would cover.
  useEffect(() => {
    const isInfo = (open: OpenSheet | null) => open === "info" || open === "stats"
    return listen("vm:open-chat", (id) => Number(id) === chat.id && setSheet((open) => (isInfo(open) ? null : open)))
  }, [chat.id])

  // A subscription that begins or ends changes what the posts show.
  const access = `${chat.closed ?? false}/${chat.sub_until ?? ""}`
  const knownAccess = useRef(access)
  useEffect(() => {
    if (chat.adult && knownAccess.current !== access) void conversation.reloadFromScratch()
    knownAccess.current = access
  }, [access, chat.adult, conversation])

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
        onBack={() => endSelection(screen.tools) || onBack()}
        left={<ChatIdentity offline={offline !== null} onOpen={setSheet} />}
        right={<ChatHeaderButtons calls={calls} isLive={live !== null} onOpen={setSheet} />}
        footer={<Footer />}
      >
        <SelectionBar />
        {offline && (
          <div className={css.offline} role="status">
            {offline}
          </div>
        )}
        <PeerKeyBanner infoOpen={sheet === "info"} onOpen={setSheet} />
        <ScamBanner />
        <SearchBar />
        <WalkStrip />
        <PinnedBar />
        <TopicsBar />
        <RequestsBar onOpen={setSheet} />
        <GroupCallBar calls={calls} />
        <LiveBar live={live} onOpen={setSheet} />
        <MessageList />
      </Screen>
      <MessageMenu />
      <Viewer />
      <ForwardSheet />
      <Report />
      <OpenComments />
      <BotLayer />
      <ChatSheets
        sheet={sheet}
        calls={calls}
        isLive={live !== null}
        onOpen={setSheet}
        // After a slow answer another chat may be open.
        onLeft={() => isMounted() && onBack()}
      />
    </OpenScreenContext>
  )
}

function Viewer() {
  const { tools } = useOpenScreen()
  const box = useStore(tools, (state) => state.viewer)
  const show = (viewer: MediaBox | null) => tools.setState({ viewer })
  return box && <MediaLightbox box={box} onChange={show} onClose={() => show(null)} />
}

function Report() {
  const { tools } = useOpenScreen()
  const target = useStore(tools, (state) => state.reporting)
  return target && <ReportSheet target={target} onClose={() => tools.setState({ reporting: null })} />
}

function OpenComments() {
  const { tools } = useOpenScreen()
  const chat = useChat((record) => record)
  const post = useStore(tools, (state) => state.commenting)
  return post && <Comments chat={chat} postId={Number(post.id)} onClose={() => tools.setState({ commenting: null })} />
}

function Footer() {
  const hasComposer = useHasComposer()
  const isSelecting = useStore(useOpenScreen().tools, ({ selected }) => selected !== null)
  if (isSelecting) return null
  if (hasComposer) return <ComposerPanel />
  return (
    <>
      <TextPickBar />
      <FooterBar />
    </>
  )
}
