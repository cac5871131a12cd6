import type { Chat } from "@contract/chat.ts"
import {
  type CSSProperties,
  memo,
  startTransition,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from "react"
import { shallow } from "zustand/shallow"
import { useApp } from "@/core/session/use-app.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import css from "./chat-list.module.css"
import { ChatRow, type ChatRowActions } from "./chat-row.tsx"
import { useSteadyRows } from "./steady-rows.ts"

const BLOCK = 20
/** Two screens of a phone: the finger is slower. */
const NEAR_PX = 1500

interface Props {
  chats: readonly Chat[]
  activeId: number | null
  actions: ChatRowActions
}

/** Blocks of rows; one that holds the same chats as before stays the same. */
function useBlocks(chats: readonly Chat[]): readonly Chat[][] {
  const held = useRef<Chat[][]>([])
  const blocks: Chat[][] = []
  for (let start = 0; start < chats.length; start += BLOCK) {
    const block = chats.slice(start, start + BLOCK)
    const old = held.current[blocks.length]
    blocks.push(old && shallow(old, block) ? old : block)
  }
  held.current = blocks
  return blocks
}

/** Chats, however many: the browser lays out only the blocks near the screen. */
export function ChatList({ chats, activeId, actions }: Props) {
  // Many rows may have changed at once: drawn in one go, they would hold up what the person does.
  const shown = useDeferredValue(chats)
  const blocks = useBlocks(shown)
  const list = useRef<HTMLElement>(null)
  useSteadyRows(
    list,
    useMemo(() => shown.map(({ id }) => id), [shown]),
  )
  // Noted while drawing: on a phone the open chat hides the list, and no effect of it runs.
  const lastActive = useRef(activeId)
  if (activeId !== null) lastActive.current = activeId
  useEffect(() => {
    if (activeId !== null) return
    const closed = shown.findIndex(({ id }) => id === lastActive.current)
    lastActive.current = null
    if (closed < 0 || document.activeElement !== document.body) return
    // The closed chat took the focus with it: the keyboard goes on from its row, not from the top of the page.
    const block = list.current?.children[Math.floor(closed / BLOCK)]
    block?.querySelectorAll<HTMLElement>("li > button")[closed % BLOCK]?.focus({ preventScroll: true })
  }, [activeId, shown])
  const meId = useApp((app) => app.user.id)

  return (
    <section ref={list} aria-label="Список чатов">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: chats move between the blocks, which stay where they are
        <Block key={index} isFirst={index === 0} chats={block} activeId={activeId} meId={meId} actions={actions} />
      ))}
    </section>
  )
}

interface RowsProps extends Props {
  meId: number
}

/** Its rows are drawn when it comes near the screen: each reads a key and opens a message. */
function Block({ isFirst, ...rows }: RowsProps & { isFirst: boolean }) {
  const [isNear, setNear] = useState(isFirst)
  const box = useRef<HTMLUListElement>(null)
  useEffect(() => {
    if (isNear || !box.current) return
    const look = (entries: IntersectionObserverEntry[]) => {
      if (entries.some((entry) => entry.isIntersecting)) startTransition(() => setNear(true))
    }
    const root = box.current.closest(".screen-body")
    const watch = new IntersectionObserver(look, { root, rootMargin: `${NEAR_PX}px 0px` })
    watch.observe(box.current)
    return () => watch.disconnect()
  }, [isNear])
  return (
    <ul ref={box} className={css.block} style={{ "--rows": rows.chats.length } as CSSProperties}>
      {isNear && <Rows {...rows} />}
    </ul>
  )
}

const Rows = memo(function Rows({ chats, activeId, meId, actions }: RowsProps) {
  const typing = useApp(({ typingMap }) =>
    chats.filter(({ id }) => Object.keys(typingMap[id] ?? {}).some((userId) => Number(userId) !== meId)),
  )
  return chats.map((chat) => (
    <ErrorBoundary silent key={chat.id} resetKey={chat}>
      <ChatRow chat={chat} active={chat.id === activeId} typing={typing.includes(chat)} meId={meId} actions={actions} />
    </ErrorBoundary>
  ))
})
