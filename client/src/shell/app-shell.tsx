/*
 * Draws what a signed-in person sees: a skeleton until the session is ready, an error with two
 * ways out if it fails to start, and then the tabs with their screens. One `parts` object, made on
 * mount, carries the session store, the toasts, the navigation and the calls to the hooks and
 * panes. Requests to open something change the navigation store, and whoever subscribes to it
 * draws the result. The frame follows that whole store, while the list and the open chat are
 * memoized and select just what they need. Each pane has its own error boundary and loading frame.
 */
import type { Chat } from "@contract/chat.ts"
import { Activity, memo, type ReactNode, useEffect, useRef, useState } from "react"
import { useStore } from "zustand"
import { useSignOut } from "@/account/shared/use-sign-out.ts"
import { createCallHandle } from "@/calls/shared/call-handle.ts"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import { APP_NAME } from "@/core/base/config.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { ErrorBoundary, ErrorCard } from "@/core/ui/error-boundary.tsx"
import { Avatar, Empty, Screen, Spinner, useToast } from "@/core/ui/kit.ts"
import { LazyFrame } from "@/core/ui/lazy-screen.tsx"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { Visit } from "@/core/ui/visit.tsx"
import type { LockConfig } from "@/core/vault/lock-config.ts"
import { useP2pNew } from "@/exchange/shared/p2p-marks.ts"
import { ChatsTab } from "@/first-screens.ts"
import { CallsTab, ConversationScreen, ServicesHub, SettingsScreen, WalletScreen } from "@/screens.ts"
import css from "./app-shell.module.css"
import { type AppTab, createNavigation, type Navigation } from "./navigation.ts"
import { ShellOverlays } from "./shell-overlays.tsx"
import type { ShellParts } from "./shell-parts.ts"
import { ShellSkeleton } from "./shell-skeleton.tsx"
import { TabBar } from "./tab-bar.tsx"
import { countUnread, Upkeep } from "./upkeep.tsx"
import { useMediaQuery } from "./use-media-query.ts"
import { useNotices } from "./use-notices.ts"
import { useRequests } from "./use-requests.ts"

export interface AppShellProps {
  onLockConfigChanged: (config: LockConfig) => void
  lockEnabled: boolean
  onLock: () => void
  /** A call is there that shows above the app lock, or no longer. */
  onCallChange: (exists: boolean) => void
}

/**
 * Looked at just for whether a screen is there. One that is undefined, as the frame allows for
 * with ServicesHub, makes `hasTab` false, and the navigation and the tab bar both go by that same
 * answer.
 */
const CONTENT: Record<AppTab, unknown> = {
  chats: ChatsTab,
  calls: CallsTab,
  wallet: WalletScreen,
  services: ServicesHub,
  settings: SettingsScreen,
}
const hasTab = (tab: AppTab) => CONTENT[tab] !== undefined

/** The signed-in frame: tabs, the chat list with the open chat, and what other areas ask to have opened. */
export function AppShell(props: AppShellProps) {
  const { onCallChange } = props
  const app = useAppStore()
  const toast = useToast()
  // Made by the initializer, so `parts` stays one object for as long as the shell is mounted.
  // ChatPane's memo and the effect below depend on that: a new object at each render would draw
  // the chat anew and subscribe again.
  const [parts] = useState<ShellParts>(() => ({
    app,
    toast,
    place: createNavigation(hasTab),
    calls: createCallHandle(app.getState().on, (text) => toast(text, "error")),
  }))
  const { ready, bootError } = useApp(({ ready, bootError }) => ({ ready, bootError }))
  // Both stand above the early returns, so they are also called while the skeleton or the boot
  // error shows.
  useRequests(parts)
  useNotices(parts)

  useEffect(() => {
    const stop = parts.calls.subscribe((calls) => onCallChange(calls.overLock))
    // Unsubscribing comes first, so that `false` is the last word: with the shell gone, for
    // example after signing out, no call may go on counting as one to show above the lock.
    return () => {
      stop()
      onCallChange(false)
    }
  }, [parts, onCallChange])

  // An error goes before readiness: if both are set, the error is what shows.
  if (bootError) return <BootError text={bootError} />
  return ready ? <Frame {...props} parts={parts} /> : <ShellSkeleton />
}

function BootError({ text }: { text: string }) {
  const [signOut, leaving] = useSignOut()
  return (
    <div className={css.frame}>
      <Empty icon="warn" title="Не удалось загрузить" text={text}>
        <div className={css.buttons}>
          <button type="button" className="btn primary" onClick={() => location.reload()}>
            Повторить
          </button>
          <button type="button" className="btn ghost" disabled={leaving} onClick={() => void signOut()}>
            Выйти
          </button>
        </div>
      </Empty>
    </div>
  )
}

/** A chat that was just made may be asked for before the list has it; this long it is waited for. */
const NEW_CHAT_MS = 10_000

/**
 * Turns the chat id of the navigation into the chat as the list has it now, and closes an id that
 * the list doesn't have. For example, chat 7 is asked for right after chat 3 was shown: `shown` is
 * 3, so 7 gets ten seconds to appear. Once it does, the timer is cleared and `shown` becomes 7; if
 * 7 then leaves the list, it is closed at once.
 */
function useOpenChat({ place }: ShellParts): Chat | undefined {
  const chatId = useStore(place, (now) => now.chatId)
  const chat = useApp((app) => (chatId === null ? undefined : app.chats.find(({ id }) => id === chatId)))
  // The last chat that was found. It isn't cleared when the chat closes, so it tells a chat that
  // has gone from one that hasn't come yet.
  const shown = useRef<number | null>(null)
  if (chat) shown.current = chat.id
  const missing = chatId !== null && !chat

  useEffect(() => {
    if (!missing) return
    const timer = setTimeout(place.closeChat, shown.current === chatId ? 0 : NEW_CHAT_MS)
    return () => clearTimeout(timer)
  }, [missing, chatId, place])
  return chat
}

function Frame({ parts, onLockConfigChanged, lockEnabled, onLock }: AppShellProps & { parts: ShellParts }) {
  const { place } = parts
  // Without a selector, any change of the navigation draws the frame anew; the memoized panes are
  // spared as long as their props stay the same.
  const now = useStore(place)
  const wide = useMediaQuery("(min-width: 900px)")
  const chat = useOpenChat(parts)
  const unread = useApp(countUnread)
  const p2pNew = useP2pNew()
  useToday()
  // One function for the whole life of the frame, so ServicesHub doesn't get another `onOpenChat`
  // at each render.
  const [openChat] = useState(
    () =>
      ({ id }: Chat) =>
        place.openChat(id),
  )

  // A changed value in `resets` is a changed key, which mounts that tab's screen afresh and drops
  // its state. The services get it as a prop instead and stay mounted. The wallet's key also holds
  // `wallet.at`, so a new request to open a deal mounts it again with the new initial values.
  const { tab, resets } = now
  const onChats = tab === "chats"
  // From 900 px on, the list and the chat stand side by side; below that, an open chat takes the
  // place of the list.
  const split = wide && onChats
  // The bar is gone only on a narrow window with a chat open. An id still waiting for its chat
  // doesn't count: `chat` is undefined then, so the list and the bar stay.
  const bar = wide || !onChats || !chat
  // Back leaves the app only from the chats.
  useDismiss(LEVELS.screen, () => place.openTab("chats"), !onChats)

  return (
    <div className={css.frame}>
      {onChats && (chat || now.settingsOpen) && <WayBack key={chat?.id} place={place} />}
      <main className={`${css.main} ${split ? css.split : ""} ${bar && !wide ? css.aboveBar : ""}`}>
        {/* Kept while a chat covers it or another tab is open: coming back, the person finds the place they left. */}
        <Activity mode={split || (onChats && !chat) ? "visible" : "hidden"}>
          <ListPane place={place} activeId={chat?.id ?? null} onLockConfigChanged={onLockConfigChanged} />
        </Activity>
        {onChats && (chat || split) && <ChatPane parts={parts} chat={chat} />}
        {tab === "calls" && (
          <Pane name="звонки" column>
            <CallsTab key={resets.calls} />
          </Pane>
        )}
        {tab === "wallet" && (
          <Pane name="кошелёк" column>
            <WalletScreen
              key={`${resets.wallet}/${now.wallet?.at ?? ""}`}
              initialP2P={now.wallet?.p2p ?? null}
              initialDeal={now.wallet?.deal ?? null}
              p2pNew={p2pNew}
            />
          </Pane>
        )}
        {tab === "services" && ServicesHub && (
          <Pane name="сервисы" column>
            <ServicesHub
              resetTick={resets.services}
              onOpenChat={openChat}
              lockEnabled={lockEnabled}
              onLock={onLock}
              openRequest={now.product}
              manageRequest={now.manage}
              onRequestHandled={() => place.setState({ product: null })}
              onManageHandled={() => place.setState({ manage: null })}
            />
          </Pane>
        )}
        {tab === "settings" && (
          <Pane name="настройки" column>
            <SettingsScreen key={resets.settings} onLockConfigChanged={onLockConfigChanged} />
          </Pane>
        )}
      </main>
      {bar && <TabBar place={place} has={hasTab} badges={{ chats: unread, wallet: p2pNew }} />}
      <ShellOverlays parts={parts} resting={split || !onChats || !chat} />
      <Upkeep chatId={chat?.id ?? null} />
    </div>
  )
}

/** A component with a key: the chat opened last closes before what was opened earlier, such as the archive beside it. */
function WayBack({ place }: { place: Navigation }) {
  // One step back closes both: on a wide window the settings can lie over the list while a chat is
  // open beside it.
  useDismiss(LEVELS.screen, () => place.setState({ chatId: null, settingsOpen: false }))
  return null
}

interface ListPaneProps extends Pick<AppShellProps, "onLockConfigChanged"> {
  place: Navigation
  activeId: number | null
}

// Both panes of the chats are on their own: a message in the open chat draws the list's row anew, not the list.
const ListPane = memo(function ListPane({ place, activeId, onLockConfigChanged }: ListPaneProps) {
  // Not whether this pane is visible: a request handed to ChatsTab, which is set back to null when
  // the tab reports it handled.
  const hidden = useStore(place, (now) => now.hidden)
  const settingsOpen = useStore(place, (now) => now.settingsOpen)
  useToday()
  // Made once, so opening or closing the settings draws ChatsTab with the same callbacks as
  // before.
  const [actions] = useState(() => ({
    onOpen: (chat: Chat) => place.openChat(chat.id),
    onOpenSettings: () => place.setState({ settingsOpen: true }),
    onHiddenHandled: () => place.setState({ hidden: null }),
  }))
  // The chats stay mounted beneath the settings and so keep their state; `inert` keeps focus and
  // clicks out of them meanwhile.
  return (
    <div className={css.list}>
      <Pane name="чаты" inert={settingsOpen}>
        <ChatsTab activeId={activeId} hiddenRequest={hidden} {...actions} />
      </Pane>
      {settingsOpen && (
        <Visit className={css.over}>
          <Pane name="настройки">
            <SettingsScreen
              onBack={() => place.setState({ settingsOpen: false })}
              onLockConfigChanged={onLockConfigChanged}
            />
          </Pane>
        </Visit>
      )}
    </div>
  )
})

const ChatPane = memo(function ChatPane({ parts, chat }: { parts: ShellParts; chat: Chat | undefined }) {
  // Selects the group call alone, so other changes in the state of the calls don't draw the
  // conversation anew.
  const groupCall = useStore(parts.calls, (state) => state.group)
  useToday()
  // On a phone nothing else leads back, however long the chat's code is on its way.
  const around = (content: ReactNode) =>
    chat && (
      <Screen
        className="static"
        left={<Avatar user={chatFace(chat)} size={40} />}
        title={chat.name}
        onBack={parts.place.closeChat}
      >
        {content}
      </Screen>
    )
  // The pane stays mounted from one chat to the next, so its error boundary is told of the change
  // by `resetKey`. The conversation has the id as its key and starts afresh with each chat.
  return (
    <div className={css.chat}>
      <Pane name="чат" resetKey={chat?.id} around={around}>
        {chat ? (
          <ConversationScreen
            key={chat.id}
            chat={chat}
            onBack={parts.place.closeChat}
            onCall={parts.calls.startCall}
            groupCall={groupCall}
          />
        ) : (
          <NoChat />
        )}
      </Pane>
    </div>
  )
})

interface PaneProps {
  name: string
  resetKey?: number
  /** Covered by something else. */
  inert?: boolean
  /** On a wide window the content keeps to a column in the middle. */
  column?: boolean
  /** Stands around what is loading or has failed. */
  around?: (content: ReactNode) => ReactNode
  children: ReactNode
}

/**
 * The boundary stands outside the loading frame, so it also covers errors thrown while the content
 * loads.
 */
function Pane({ name, resetKey, inert, column, around, children }: PaneProps) {
  // Given to the boundary only along with `around`, so that a failed chat keeps its header and the
  // way back. Other panes leave the boundary to its own way of showing an error.
  const failure = (retry: () => void, error: unknown) =>
    around?.(<ErrorCard name={name} error={error} onRetry={retry} />)
  return (
    <div className={column ? css.column : css.pane} inert={inert}>
      <ErrorBoundary name={name} resetKey={resetKey} failure={around && failure}>
        <LazyFrame value={around ? { waiting: around(LOADING.waiting) } : LOADING}>{children}</LazyFrame>
      </ErrorBoundary>
    </div>
  )
}

/**
 * May stand below its use, as it is read only when a pane renders. Panes without `around` all get
 * this same object at every render.
 */
const LOADING = {
  waiting: (
    <div className={css.loading}>
      <Spinner />
    </div>
  ),
}

/**
 * Shows only in the split layout, the one case where ChatPane is drawn without a chat; that
 * includes the wait for a new one.
 */
function NoChat() {
  return (
    <div className={css.empty}>
      <img src="/logo-mark-256.png" alt="" width={96} height={96} />
      <b>Выберите чат</b>
      <span>Сквозное шифрование · {APP_NAME}</span>
    </div>
  )
}
