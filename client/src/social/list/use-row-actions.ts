/*
 * Builds one set of row handlers when the list mounts and keeps handing out that same object, so
 * rows that compare their props see no change. Taps go through a ref to the newest callbacks,
 * while swipes are worked out from the chat at the time they are asked for.
 */
import type { Chat } from "@contract/chat.ts"
import { useRef, useState } from "react"
import { useAppStore } from "@/core/session/use-app.ts"
import { useToast } from "@/core/ui/kit.ts"
import type { ChatRowActions } from "./chat-row.tsx"
import type { SwipeAction } from "./row-swipe.ts"

/** What the rows of the chat list do: the same object for as long as the list lives. */
export function useRowActions(taps: Pick<ChatRowActions, "onOpen" | "onActions">): ChatRowActions {
  const { getState } = useAppStore()
  const toast = useToast()
  const current = useRef(taps)
  // Renewed at each render; without it the lasting object below would go on calling the callbacks
  // of the first one.
  current.current = taps

  const [actions] = useState((): ChatRowActions => {
    const { archiveChat, pinChat, readAll } = getState()
    const swipe = (
      icon: SwipeAction["icon"],
      label: string,
      change: () => Promise<Chat>,
      done?: string,
    ): SwipeAction => ({
      icon,
      label,
      // If the change fails, the success toast is skipped and the rejection goes to whoever called
      // `run`.
      async run() {
        await change()
        if (done) toast(done, "success")
      },
    })
    return {
      onOpen: (chat) => current.current.onOpen(chat),
      onActions: (chat, point) => current.current.onActions(chat, point),
      swipeLeft(chat) {
        if (chat.service) return null
        return chat.archived
          ? swipe("archive", "Из архива", () => archiveChat(chat, false), "Чат возвращён из архива")
          : swipe("archive", "В архив", () => archiveChat(chat, true), "Чат в архиве")
      },
      swipeRight(chat) {
        // Unread comes before pinning: a pinned chat with 3 unread offers "Прочитано", and once
        // read the same swipe offers "Открепить". It also comes before the next check, so service
        // and archived chats can still be marked read.
        if (chat.unread) return swipe("checks", "Прочитано", () => readAll(chat))
        if (chat.service || chat.archived) return null
        return chat.pinned_at
          ? swipe("pinOff", "Открепить", () => pinChat(chat, false), "Чат откреплён")
          : swipe("pin", "Закрепить", () => pinChat(chat, true), "Чат закреплён")
      },
    }
  })
  return actions
}
