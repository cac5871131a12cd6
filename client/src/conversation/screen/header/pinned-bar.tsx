/*
 * Shows the pinned messages of a chat as a bar with one message at a time, and as a sheet with all
 * of them. PinnedBar drops the expired ones and keeps whether the sheet is open. Bar remembers
 * which message is shown, and each press jumps to it and moves on to the next. Both views get
 * their text from usePinnedText.
 */
import type { Message } from "@contract/message.ts"
import { memo, useMemo, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useUnexpired } from "@/core/hooks/use-unexpired.ts"
import { Empty, IconBtn, Row, Sheet } from "@/core/ui/kit.ts"
import { useChat, useChatFlags, useMessages, useOpenScreen } from "../../model/open-screen.ts"
import { mapMessage } from "../../shared/decode.ts"
import { previewText } from "../../shared/preview-text.ts"
import css from "./bars.module.css"

const RAIL = 4
/**
 * One shared array, so a chat without pins gives the same value on every read; a new [] in the
 * selector would look like a change each time.
 */
const NONE: Message[] = []

/** The positions that the rail shows. */
function railMarks(shown: number, count: number): number[] {
  // With 10 pins, position 0 gives marks 0 to 3, position 5 gives 2 to 5, and position 9 gives 6
  // to 9. With 2 pins the start is held at 0 and the marks are 0 and 1.
  const from = Math.max(0, Math.min(shown - 3, count - RAIL))
  return Array.from({ length: Math.min(RAIL, count) }, (_, index) => from + index)
}

/** The message as it is loaded, or else the copy that the chat's record carries. */
function usePinnedText(row: Message): string {
  const { loaded, chatKey } = useMessages((state) => ({
    loaded: state.messages.find(({ id }) => id === row.id),
    chatKey: state.chatKey,
  }))
  // chatKey is a dependency because the record's copy is decoded with it. An empty preview becomes
  // "…".
  return useMemo(() => previewText(loaded ?? mapMessage(row, chatKey)) || "…", [loaded, row, chatKey])
}

export const PinnedBar = memo(function PinnedBar() {
  const pinned = useUnexpired(useChat((chat) => chat.pinned ?? NONE))
  const [open, setOpen] = useState(false)
  return (
    <>
      {pinned.length > 0 && <Bar key={pinned.length} pinned={pinned} onOpen={() => setOpen(true)} />}
      <Sheet open={open} onClose={() => setOpen(false)} title="Закреплённые сообщения">
        {pinned.length === 0 ? (
          <Empty icon="pin" title="Нет закреплённых сообщений" />
        ) : (
          <div className="list">
            {pinned.map((row) => (
              <PinnedRow key={row.id} row={row} onClose={() => setOpen(false)} />
            ))}
          </div>
        )}
      </Sheet>
    </>
  )
})

function Bar({ pinned, onOpen }: { pinned: Message[]; onOpen: () => void }) {
  const { tools } = useOpenScreen()
  // Bar is keyed by the number of pins, so a change in that number mounts it anew and starts again
  // from 0.
  const [index, setIndex] = useState(0)
  const count = pinned.length
  // Keeps the position inside the list. It needs at least one pin, which PinnedBar checks before
  // it renders Bar.
  const shown = Math.min(index, count - 1)
  const row = pinned[shown]!
  const text = usePinnedText(row)
  const several = count > 1
  const press = () => {
    void tools.findMessage(row.id)
    // Wraps around: with 3 pins, 2 is followed by 0. The step doesn't wait for the message to be
    // found.
    setIndex((shown + 1) % count)
  }
  return (
    <div className={css.bar}>
      <button type="button" className={css.main} onClick={press}>
        <span className={css.rail}>
          {railMarks(shown, count).map((position) => (
            <i key={position} className={position === shown ? css.lit : undefined} />
          ))}
        </span>
        <span className={css.lines}>
          <b>Закреплённое сообщение{several && ` ${shown + 1} из ${count}`}</b>
          <span>{text}</span>
        </span>
      </button>
      <IconBtn name={several ? "list" : "pin"} size={20} title="Все закреплённые" onClick={onOpen} />
    </div>
  )
}

function PinnedRow({ row, onClose }: { row: Message; onClose: () => void }) {
  const { tools, conversation } = useOpenScreen()
  const { isChannel, isAdmin } = useChatFlags()
  const text = usePinnedText(row)
  const [unpin, busy] = useAction(() => conversation.pinMessage(row, false))
  const show = () => {
    onClose()
    void tools.findMessage(row.id)
  }
  return (
    <Row
      icon="pin"
      title={row.sender?.display_name || "Сообщение"}
      sub={<span className={css.preview}>{text}</span>}
      onClick={show}
      right={
        (!isChannel || isAdmin) && (
          <IconBtn
            name="pinOff"
            size={18}
            title="Открепить"
            disabled={busy}
            onClick={(event) => {
              // Otherwise the press would also count as one on the row, closing the sheet and
              // jumping to the message.
              event.stopPropagation()
              void unpin()
            }}
          />
        )
      }
    />
  )
}
