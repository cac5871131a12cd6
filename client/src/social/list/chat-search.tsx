/*
 * Puts a search field above the list and swaps its children for results once something is typed.
 * The text lives in ChatSearch and goes down to Found, which stacks the user's own chats, kept
 * messages and hits from elsewhere. Those last two get onClear, which empties the field and so
 * brings the children back.
 */
import { type ReactNode, useEffect, useState } from "react"
import { forgetSearchIndex } from "@/conversation/shared/message-search.ts"
import { useApp } from "@/core/session/use-app.ts"
import { SearchField } from "@/core/ui/kit.ts"
import { ChatList } from "./chat-list.tsx"
import type { ChatRowActions } from "./chat-row.tsx"
import css from "./chat-search.module.css"
import { findChats, isListed } from "./chat-tabs.ts"
import { FoundElsewhere } from "./found-elsewhere.tsx"
import { FoundMessages } from "./found-messages.tsx"

interface Props {
  activeId: number | null
  actions: ChatRowActions
  /** What the search takes the place of. */
  children: ReactNode
}

export function ChatSearch({ activeId, actions, children }: Props) {
  const [text, setText] = useState("")
  const clear = () => setText("")
  // Spaces alone count as no search, so the children stay in place.
  const blank = !text.trim()
  useEffect(() => {
    // The index is built anew with the next search, which then sees what came meanwhile.
    if (blank) forgetSearchIndex()
  }, [blank])
  return (
    <>
      <div className={css.bar}>
        <SearchField text={text} onChange={setText} placeholder="Поиск: люди, боты, каналы, группы" />
      </div>
      {!blank ? <Found text={text} activeId={activeId} actions={actions} onClear={clear} /> : children}
    </>
  )
}

function Found({ text, activeId, actions, onClear }: Omit<Props, "children"> & { text: string; onClear: () => void }) {
  // Runs at once over the loaded chats, with no pause as in the two sections below. Archived chats
  // are included, those of a service are not.
  const own = useApp(({ chats }) => findChats(chats.filter(isListed), text))
  return (
    <>
      {own.length > 0 && (
        <>
          <h2 className="section-h">Мои чаты</h2>
          <ChatList chats={own} activeId={activeId} actions={actions} />
        </>
      )}
      <FoundMessages text={text} onClear={onClear} onOpen={actions.onOpen} />
      <FoundElsewhere
        text={text}
        activeId={activeId}
        onClear={onClear}
        hasOwn={own.length > 0}
        onOpen={actions.onOpen}
      />
    </>
  )
}
