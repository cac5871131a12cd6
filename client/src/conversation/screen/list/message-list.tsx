import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react"
import { useStore } from "zustand"
import { countText } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useToday } from "@/core/hooks/use-today.ts"
import { useApp } from "@/core/session/use-app.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import { Icon, Spinner, useToast } from "@/core/ui/kit.ts"
import { LazyFrame } from "@/core/ui/lazy-screen.tsx"
import { SponsoredPost } from "@/screens.ts"
import { lastServerId } from "../../engine/message-list.ts"
import { isInTopic, type TopicChoice } from "../../model/create-topics.ts"
import {
  type MessageId,
  useChat,
  useChatFlags,
  useMessageList,
  useMessages,
  useOpenScreen,
} from "../../model/open-screen.ts"
import { hasServerId } from "../../shared/message.ts"
import { onPendingJump, takePendingJump } from "../../shared/pending-jump.ts"
import { topicColor } from "../topics/topic-sheet.tsx"
import { type ListBlock, type ListEntry, listBlocks, listEntries } from "./list-entries.ts"
import { onListKey } from "./list-keys.ts"
import { EmptyChat, GatePanel, NoConnection } from "./list-panels.tsx"
import { MessageBlock, type SharedRowProps, type TopicTag } from "./message-block.tsx"
import css from "./message-list.module.css"
import { PaymentCheck } from "./payment-check.tsx"
import { useRowActions } from "./row-actions.ts"
import { firstUnread, lastReadAt, newSinceRead, type Unread, type UnreadPlace } from "./unread.ts"
import { useFileDrop } from "./use-file-drop.ts"

/** An advertisement leaves no gap while it is on its way. */
const UNSEEN = { waiting: null }
const SKELETON = [62, 40, 74, 33, 55, 46]
/** Time for the rows of a list that was just loaded to take their places. */
const JUMP_PAUSE_MS = 30

/** Blocks whose rows didn't change stay the same objects, and are not drawn again. */
function useBlocks(topic: TopicChoice, anchor: MessageId | null): ListBlock[] {
  const all = useMessageList()
  const messages = useMemo(
    () => (topic === "all" ? all : all.filter((message) => isInTopic(message, topic))),
    [all, topic],
  )
  const deliveredId = useChat((chat) => chat.delivered_id ?? 0)
  const today = useToday()
  const drawn = useRef<{ entries: ListEntry[]; blocks: ListBlock[] }>({ entries: [], blocks: [] })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the days have other names tomorrow
  return useMemo(() => {
    const entries = listEntries(messages, { deliveredId, anchor }, drawn.current.entries)
    drawn.current = { entries, blocks: listBlocks(entries, drawn.current.blocks) }
    return drawn.current.blocks
  }, [messages, deliveredId, anchor, today])
}

function useSharedRowProps(): SharedRowProps {
  const actions = useRowActions()
  // Not by `useMessages`: byte for byte a key is the same when older ones come to it, and old photos would stay closed.
  const chatKey = useStore(useOpenScreen().conversation, (state) => state.chatKey)
  const { isGroup, isChannel, isAdmin } = useChatFlags()
  const { myId, username } = useApp(({ user }) => ({ myId: user.id, username: user.username }))
  const myUsername = isGroup ? username : null
  // As a text: only another name or colour draws the rows anew, no unread count.
  const names = useStore(useOpenScreen().topics, ({ current, topics }) =>
    current === "all"
      ? JSON.stringify(topics.map(({ id, title, color }) => [id, { title, color: topicColor(color) }]))
      : "[]",
  )
  const topicTags = useMemo(() => new Map<number, TopicTag>(JSON.parse(names)), [names])
  const zone = new Date().getTimezoneOffset()
  return useMemo(
    () => ({ actions, chatKey, isGroup, isChannel, isAdmin, myId, myUsername, topicTags, zone }),
    [actions, chatKey, isGroup, isChannel, isAdmin, myId, myUsername, topicTags, zone],
  )
}

/** So many messages at most are loaded at the opening, so that it can begin with the first unread one. */
const MOST_LOADED = 1000

/** Where the unread messages begin, as they were at the opening. With many of them that lies above the first page. */
function useUnreadAnchor(): { anchor: MessageId | null; unread: number } {
  const screen = useOpenScreen()
  // The engine's read mark sets the chat's own count to zero.
  const [{ type, unread = 0, _readUpTo = 0 }] = useState(screen.chat)
  const [found, setFound] = useState<(UnreadPlace & { news: Unread }) | null>(null)
  const ready = useMessages(({ loading, messages }) => !loading && messages.length > 0)
  if (ready && !found) {
    const { messages, loadError } = screen.conversation.getState()
    const myId = screen.app.getState().user.id
    // Posts of channels and what this device kept don't tell what I have read.
    const isTold = type !== "channel" && !loadError
    const count = isTold ? Math.max(unread, newSinceRead(messages, _readUpTo, myId)) : unread
    const news = { unread: count, upTo: lastServerId(messages) ?? 0, readAt: lastReadAt(messages, myId), myId }
    setFound({ news, ...firstUnread(messages, news) })
  }

  const above = found?.isAbove ? found.news : null
  useEffect(() => {
    if (!above) return
    const { conversation } = screen
    const look = () => firstUnread(conversation.getState().messages, above)
    const off = conversation.subscribe(({ messages }, old) => {
      if (messages[0] !== old.messages[0]) setFound({ news: above, ...look() })
    })
    const stop = new AbortController()
    const isEnough = () => !look().isAbove || conversation.getState().messages.length > MOST_LOADED
    // What it doesn't reach may come later, when somebody reads up to there.
    if (conversation.getState().hasMore) conversation.loadOlderUntil(isEnough, { signal: stop.signal }).catch(() => {})
    return () => {
      stop.abort()
      off()
    }
  }, [screen, above])
  return { anchor: found?.anchor ?? null, unread: found?.news.unread ?? unread }
}

const HISTORY_PAUSE_MS = 1000

/** Whether what comes is news: a page of history would be read out from its first word to its last. */
function useBringsNews(): boolean {
  const oldest = useMessages(({ loading, messages }) => (loading ? null : messages[0]?.id))
  const [settled, setSettled] = useState<typeof oldest>(null)
  useEffect(() => {
    const timer = setTimeout(setSettled, HISTORY_PAUSE_MS, oldest)
    return () => clearTimeout(timer)
  }, [oldest])
  return oldest !== null && oldest === settled
}

export const MessageList = memo(function MessageList() {
  const screen = useOpenScreen()
  const { list, conversation } = screen
  const { loading, loadError, hasMore, count, lastId } = useMessages(({ messages, ...state }) => ({
    loading: state.loading,
    loadError: state.loadError,
    hasMore: state.hasMore,
    count: messages.length,
    lastId: messages.at(-1)?.id,
  }))
  const { effectiveGate, isChannel, isAdmin } = useChatFlags()
  const topic = useStore(screen.topics, ({ current }) => current)
  const { anchor, unread } = useUnreadAnchor()
  const bringsNews = useBringsNews()
  const blocks = useBlocks(topic, anchor)
  const shared = useSharedRowProps()
  const box = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const banned = effectiveGate === "CHAT_BANNED"
  const [loadMore, loadingMore] = useAction(conversation.loadMore)
  const [retry, retrying] = useRetry()

  useLayoutEffect(() => list.attach(box.current!, content.current!), [list])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them moves the bottom
  useLayoutEffect(() => list.settle(), [list, topic, count, lastId, loading])

  const wasLed = useRef(false)
  useLayoutEffect(() => {
    const divider = anchor === null ? null : document.getElementById("unread-sep")
    if (!divider) return
    list.showFrom(divider, { isCorrected: wasLed.current })
    wasLed.current = true
  }, [anchor, list])

  useEffect(() => {
    if (loading) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const canFollow = (target: number) => {
      if (!loadError || conversation.getState().messages.some(({ id }) => id === target)) return true
      // Without a connection nobody can tell whether the message still exists.
      screen.toast("Сообщение ещё не загружено — нет соединения")
      return false
    }
    const follow = () => {
      const target = takePendingJump(screen.chatId, canFollow)
      if (target !== null) timer = setTimeout(() => void screen.tools.findMessage(target), JUMP_PAUSE_MS)
    }
    follow()
    const off = onPendingJump(follow)
    return () => {
      off()
      clearTimeout(timer)
    }
  }, [loading, loadError, conversation, screen])

  // biome-ignore lint/correctness/useExhaustiveDependencies: reports what the change has brought
  useEffect(() => {
    if (!isChannel) return
    const posts = conversation.getState().messages.filter((post) => hasServerId(post) && post.type !== "system")
    conversation.reportViews(posts.map(({ id }) => id))
  }, [isChannel, conversation, count, lastId])

  const chat = useChat((record) => (isChannel ? record : null))
  const isEmpty = count === 0
  return (
    <div className={css.area} {...useFileDrop()}>
      {/* The class tells the link guard that its links come from other people. */}
      <div
        ref={box}
        className={`messages ${css.box}`}
        role="log"
        aria-label="Сообщения"
        aria-live={bringsNews ? "polite" : "off"}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it, and finds the messages in it
        tabIndex={0}
        onKeyDown={onListKey}
      >
        <div className={css.content}>
          {loading && isEmpty && !banned && <Skeleton />}
          {!loading && loadError && !isEmpty && (
            <button type="button" className={css.notice} disabled={retrying} onClick={() => void retry()}>
              {retrying && <Spinner size={14} />}
              Нет соединения — показаны сохранённые сообщения. Обновить
            </button>
          )}
          {hasMore && !banned && (
            <button type="button" className={css.notice} disabled={loadingMore} onClick={() => void loadMore()}>
              {loadingMore && <Spinner size={14} />}
              Загрузить раньше
            </button>
          )}
          {!loading && isEmpty && loadError && <NoConnection retrying={retrying} onRetry={() => void retry()} />}
          {effectiveGate && (banned || !loading) && <GatePanel gate={effectiveGate} />}
          {!loading && blocks.length === 0 && !loadError && (isEmpty || !hasMore) && !effectiveGate && <EmptyChat />}
          <div ref={content} className={css.rows}>
            <PaymentCheck>
              {!banned &&
                blocks.map((block) => (
                  <MessageBlock key={block.id} block={block} shared={shared} unreadCount={unread} />
                ))}
            </PaymentCheck>
          </div>
          {chat && !isAdmin && !loading && !isEmpty && (
            <ErrorBoundary silent>
              <LazyFrame value={UNSEEN}>
                <SponsoredPost chat={chat} />
              </LazyFrame>
            </ErrorBoundary>
          )}
        </div>
      </div>
      <DownButton />
    </div>
  )
})

function useRetry() {
  const { conversation } = useOpenScreen()
  const toast = useToast()
  return useAction(async () => {
    if (!(await conversation.reload())) toast("Нет соединения с сервером — проверьте интернет или VPN", "error")
  })
}

function Skeleton() {
  return (
    <div className={css.skeleton} aria-hidden="true">
      {SKELETON.map((width, index) => (
        <i key={width} className={index % 3 === 1 ? css.mine : undefined} style={{ width: `${width}%` }} />
      ))}
    </div>
  )
}

function DownButton() {
  const { list, composer } = useOpenScreen()
  const { away, fresh } = useStore(list)
  if (!away && fresh === 0) return null
  const press = () => {
    list.pressDown()
    composer.takeKeyboard()
  }
  return (
    <button type="button" className={css.down} title="Вниз" aria-label="Вниз" onClick={press}>
      <Icon name="arrowDown" size={20} />
      {fresh > 0 && <span className={`badge ${css.fresh}`}>{countText(fresh)}</span>}
    </button>
  )
}
