import type { Chat } from "@contract/chat.ts"
import { type CSSProperties, memo, useDeferredValue, useEffect, useMemo, useRef } from "react"
import { shallow } from "zustand/shallow"
import { useApp } from "@/core/session/use-app.ts"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import css from "./chat-list.module.css"
import { ChatRow, type ChatRowActions } from "./chat-row.tsx"
import { useSteadyRows } from "./steady-rows.ts"

const BLOCK = 20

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
    list.current?.querySelectorAll<HTMLElement>("li > button")[closed]?.focus({ preventScroll: true })
  }, [activeId, shown])
  const meId = useApp((app) => app.user.id)
  // What the first screen shows is there at once, the rest a moment later.
  const drawn = useDeferredValue(blocks.length, 2)

  return (
    <section ref={list} aria-label="Список чатов">
      {blocks.map((block, index) => (
        <ul
          // biome-ignore lint/suspicious/noArrayIndexKey: chats move between the blocks, which stay where they are
          key={index}
          className={css.block}
          style={{ "--rows": block.length } as CSSProperties}
        >
          {index < drawn && <Rows chats={block} activeId={activeId} meId={meId} actions={actions} />}
        </ul>
      ))}
    </section>
  )
}

interface RowsProps extends Props {
  meId: number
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
