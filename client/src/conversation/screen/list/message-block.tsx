import { memo } from "react"
import { useStore } from "zustand"
import { ErrorBoundary } from "@/core/ui/error-boundary.tsx"
import type { Selected } from "../../model/message-tools.ts"
import { type MessageId, type RowMarks, useOpenScreen, useRowMarks } from "../../model/open-screen.ts"
import { translationOf } from "../../model/translations.ts"
import { MessageRow } from "../../render/message-row.tsx"
import type { MessageRowProps } from "../../render/row-props.ts"
import { holds, type ListBlock, type ListEntry } from "./list-entries.ts"
import css from "./message-block.module.css"
import { UnreadDivider } from "./unread-divider.tsx"

/** What all rows of the chat have in common. */
export type SharedRowProps = Pick<
  MessageRowProps,
  "actions" | "myId" | "myUsername" | "chatKey" | "isGroup" | "isChannel" | "isAdmin" | "zone"
> & {
  /** Stand on the messages while those of all topics are shown. */
  topicTags: Map<number, TopicTag>
}
export type TopicTag = NonNullable<MessageRowProps["topicTag"]>

interface Props {
  block: ListBlock
  shared: SharedRowProps
  /** How many messages were unread when the chat was opened. */
  unreadCount: number
}

/** A guess at a row's height, for blocks that were never near the window. */
const guessHeight = ({ message: { payload } }: ListEntry) => (payload.t === "image" || payload.t === "video" ? 260 : 56)

const NO_TRANSLATIONS: RowMarks["translations"] = {}

/** Marks of other blocks' rows count as none. */
function useMarks({ entries }: ListBlock): RowMarks {
  const own = (id: MessageId | null) => (id !== null && entries.some((entry) => holds(entry, id)) ? id : null)
  return useRowMarks(({ highlighted, picked, textPick, translations }) => ({
    highlighted: own(highlighted),
    picked: own(picked),
    textPick: own(textPick),
    translations: Object.keys(translations).some((id) => own(Number(id))) ? translations : NO_TRANSLATIONS,
  }))
}

const NONE_SELECTED: Selected = new Map()

/** The same: what is chosen in another block redraws none of these rows. */
const useSelected = ({ entries }: ListBlock): Selected | null =>
  useStore(useOpenScreen().tools, ({ selected }) =>
    !selected || entries.some(({ message }) => selected.has(message.id)) ? selected : NONE_SELECTED,
  )

/** Rows that the browser lays out only when they come near the window. */
export const MessageBlock = memo(function MessageBlock({ block, shared, unreadCount }: Props) {
  const { highlighted, picked, textPick, translations } = useMarks(block)
  const selected = useSelected(block)
  const { topicTags, ...row } = shared
  const { myId, isGroup } = shared
  const height = block.entries.reduce((sum, entry) => sum + guessHeight(entry), 0)
  return (
    <div className={css.block} style={{ containIntrinsicHeight: `auto ${height}px` }}>
      {block.entries.map((entry) => {
        const { key, message, day, unread, first, last, delivered } = entry
        const showSender = isGroup && first && message.type !== "system"
        return [
          day && (
            <div key={`${key}/day`} className={css.day}>
              <span>{day}</span>
            </div>
          ),
          unread && <UnreadDivider key={`${key}/unread`} anchor={message.id} unread={unreadCount} />,
          <ErrorBoundary silent key={key} resetKey={message}>
            <MessageRow
              {...row}
              topicTag={topicTags.get(message.topic_id ?? 0)}
              msg={message}
              mine={message.sender_id === myId}
              showSender={showSender}
              showAvatar={isGroup && last}
              first={first}
              last={last}
              delivered={delivered}
              highlighted={holds(entry, highlighted)}
              picked={holds(entry, picked)}
              textPick={holds(entry, textPick)}
              selecting={selected !== null}
              selected={selected?.has(message.id)}
              translation={translationOf(message, translations)}
            />
          </ErrorBoundary>,
        ]
      })}
    </div>
  )
})
