/*
 * Turns the entries of the shared list-windows store into the sheets, editors and viewers drawn
 * over the chat list. The entry's kind picks the component, and closing one goes back to the store
 * by its window key, so no open or closed state is kept here. Two effects report the chat side to
 * the store: makeWay when a chat has been opened, takeUpAgain when no chat is shown.
 */
import type { Chat } from "@contract/chat.ts"
import { type ReactNode, useEffect, useRef } from "react"
import { useStore } from "zustand"
import { useApp } from "@/core/session/use-app.ts"
import { Aside } from "@/core/ui/aside.ts"
import { Sheet } from "@/core/ui/kit.ts"
import {
  ChannelDiscover,
  ChatActionsSheet,
  FolderEditor,
  FolderManager,
  StoryComposer,
  StoryViewer,
} from "@/screens.ts"
import { CreateSheets } from "./list/create-sheets.tsx"
import {
  closeWindow,
  type ListWindow,
  listWindows,
  makeWay,
  noteFolderEditing,
  openWindow,
  takeUpAgain,
  windowKey,
} from "./shared/list-windows.ts"
import { loadStories, markStorySeen } from "./stories/feed.ts"
import { StoryFailuresSheet } from "./stories/story-failures-sheet.tsx"

interface Props {
  /** Another tab is open. */
  away: boolean
  chatId: number | null
  /** Rises whenever a chat is opened. */
  chatsOpened: number
  onOpen: (chat: Chat) => void
  /** Closes the error that stands here when this code can't be loaded. */
  onClose: () => void
}

/** Draws what was opened from the chat list. */
export function ListWindows({ away, chatId, chatsOpened, onOpen }: Props) {
  const { open, front } = useStore(listWindows)
  const opened = useRef(chatsOpened)
  useEffect(() => {
    // The ref starts at the first value of the counter, so mounting doesn't count as an opening. A
    // step from 3 to 4 calls makeWay once.
    if (opened.current === chatsOpened) return
    opened.current = chatsOpened
    makeWay()
  }, [chatsOpened])
  const inChat = chatId !== null
  useEffect(() => {
    // Switching from chat 5 to chat 7 leaves inChat true and runs nothing; only having no chat
    // does, on mount too.
    if (!inChat) takeUpAgain()
  }, [inChat])
  return open.map((window) => {
    const key = windowKey(window)
    // Each open window stays in the tree, and the key keeps its React state while another window
    // or tab is in front.
    return (
      <Aside key={key} value={away || front !== key}>
        <Shown window={window} onOpen={onOpen} />
      </Aside>
    )
  })
}

/**
 * Nobody waits for this load, so a failure is swallowed here instead of becoming an unhandled
 * rejection.
 */
const refresh = () => void loadStories().catch(() => {})

function Shown({ window, onOpen }: { window: ListWindow } & Pick<Props, "onOpen">): ReactNode {
  const close = () => closeWindow(windowKey(window))
  const openChat = (chat: Chat) => {
    close()
    onOpen(chat)
  }
  switch (window.kind) {
    // Moving to another step opens the same kind again with the new step; an empty step closes the
    // window.
    case "create":
      return (
        <CreateSheets
          step={window.step}
          onStep={(step) => (step ? openWindow({ kind: "create", step }) : close())}
          onOpen={openChat}
        />
      )
    case "actions":
      // The sheet calls onClose itself before onOpen, so it gets the plain onOpen: openChat would
      // close the window twice.
      return <ActionsOfRow chat={window.chat} onClose={close} onOpen={onOpen} />
    case "folders":
      return <FolderManager onEditing={noteFolderEditing} onClose={close} />
    case "folder":
      return <FolderEditor folder={window.folder} onClose={close} />
    case "channels":
      return (
        <Sheet open tall title="Каналы Vellomirk" onClose={close}>
          <ChannelDiscover onOpenChat={openChat} />
        </Sheet>
      )
    case "composer":
      return <StoryComposer onClose={close} onDone={close} />
    case "stories":
      return (
        <StoryViewer
          groups={window.groups}
          startGroup={window.start}
          onSeen={markStorySeen}
          onChanged={refresh}
          onClose={() => {
            close()
            refresh()
          }}
        />
      )
    case "failures":
      return <StoryFailuresSheet onClose={close} />
  }
}

interface ActionsProps {
  chat: Chat
  onClose: () => void
  onOpen: (chat: Chat) => void
}

/** The chat may change while its sheet is open. */
function ActionsOfRow({ chat, ...handlers }: ActionsProps) {
  // Looked up by id on each store change, so a new pin or mute shows at once; a chat that has left
  // the store falls back to the copy the window was opened with.
  const current = useApp(({ chats }) => chats.find(({ id }) => id === chat.id))
  return <ChatActionsSheet chat={current ?? chat} {...handlers} />
}
