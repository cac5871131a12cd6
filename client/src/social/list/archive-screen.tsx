/*
 * Lists the archived chats that pass isListed, wrapped in the chat search, and leaves by itself
 * when none remain.
 */
import { useEffect } from "react"
import { useApp } from "@/core/session/use-app.ts"
import { Screen } from "@/core/ui/kit.ts"
import { OfflineBar } from "../offline-bar.tsx"
import { ChatList } from "./chat-list.tsx"
import type { ChatRowActions } from "./chat-row.tsx"
import { ChatSearch } from "./chat-search.tsx"
import { isListed } from "./chat-tabs.ts"

interface Props {
  activeId: number | null
  actions: ChatRowActions
  onBack: () => void
}

export function ArchiveScreen({ activeId, actions, onBack }: Props) {
  const chats = useApp((app) => app.chats.filter((chat) => isListed(chat) && chat.archived))
  const isEmpty = chats.length === 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the last chat has left
  useEffect(() => {
    // An archive that is empty on mount goes back at once too. With onBack among the dependencies,
    // a parent passing a new function on each render would have it called again while the list is
    // still empty.
    if (isEmpty) onBack()
  }, [isEmpty])

  return (
    <Screen title="Архив" onBack={onBack}>
      <OfflineBar />
      <ChatSearch activeId={activeId} actions={actions}>
        <p className="hint">
          Чаты с включёнными уведомлениями вернутся в общий список, когда в них придёт новое сообщение. Зажмите чат,
          чтобы вернуть его вручную.
        </p>
        <ChatList chats={chats} activeId={activeId} actions={actions} />
      </ChatSearch>
    </Screen>
  )
}
