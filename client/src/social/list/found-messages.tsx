/*
 * Searches the messages kept on this device and lists them with the hit marked. A press stores the
 * message to jump to, clears the search and opens its chat, in that order. The load's result has
 * three meanings: null for a device that keeps no messages, an empty list for no hits, and found
 * messages.
 */
import type { Chat } from "@contract/chat.ts"
import { chatFace } from "@/conversation/shared/chat-face.ts"
import { type FoundMessage, searchMessages, snippetOf } from "@/conversation/shared/message-search.ts"
import { setPendingJump } from "@/conversation/shared/pending-jump.ts"
import { sleep } from "@/core/base/async.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar } from "@/core/ui/kit.ts"
import row from "./chat-row.module.css"
import css from "./found.module.css"

/**
 * Milliseconds of quiet before searching, so that fast typing doesn't start a search per letter.
 */
const PAUSE_MS = 250
const SHORTEST = 2

interface Props {
  text: string
  onClear: () => void
  onOpen: (chat: Chat) => void
}

/** Messages that this device keeps. */
export function FoundMessages({ text, onClear, onOpen }: Props) {
  const app = useAppStore()
  const query = text.trim()
  const { data: found } = useLoad(
    async (signal) => {
      // An empty list and not null, because null would bring up the note about messages not being
      // kept.
      if (query.length < SHORTEST) return []
      await sleep(PAUSE_MS, signal)
      // Chats are read when the search starts. Taking them from the subscription below would mean
      // a new search with each change in the list.
      return searchMessages(app.getState().chats, query)
    },
    [app, query],
  )
  const chats = useApp((state) => state.chats)
  // Compared strictly with null: an undefined result, with nothing loaded yet, falls through and
  // shows no note.
  if (found === null && query.length >= SHORTEST) {
    return (
      <p className={css.note}>
        В режиме «Без следов» сообщения не хранятся на телефоне — искать по ним можно внутри чата
      </p>
    )
  }
  // Joins each hit to its chat as it is now. Hits whose chat is no longer in the list are left
  // out, since there would be nothing to open.
  const rows = (found ?? []).flatMap((message) => {
    const chat = chats.find(({ id }) => id === message.chatId)
    return chat ? [{ chat, message }] : []
  })
  if (rows.length === 0) return null
  const open = (chat: Chat, { id }: FoundMessage) => {
    // Has to be set before onOpen, so that the opened conversation finds the jump waiting.
    setPendingJump(chat.id, id)
    onClear()
    onOpen(chat)
  }
  // Message ids are paired with the chat id in the key, so equal ids in two chats don't clash.
  return (
    <>
      <h2 className="section-h">Сообщения</h2>
      {rows.map(({ chat, message }) => (
        <div key={`${chat.id}:${message.id}`} className={row.row}>
          <button type="button" className={row.face} onClick={() => open(chat, message)}>
            <Avatar user={chatFace(chat)} size={52} />
            <span className={row.text}>
              <span className={row.line}>
                <span className={row.name}>{chat.name}</span>
                <time className={css.time}>{formatListTime(message.at)}</time>
              </span>
              <span className={row.line}>
                <Snippet text={message.text} query={query} />
              </span>
            </span>
          </button>
        </div>
      ))}
    </>
  )
}

function Snippet({ text, query }: { text: string; query: string }) {
  // The hit is a position in the shortened part, not in the whole text, and is negative when there
  // is nothing to mark.
  const { text: part, hit } = snippetOf(text, query)
  if (hit < 0) return <span className={row.preview}>{part}</span>
  // For the part "see you soon" and the query "you", hit is 4 and end is 7, which cuts it into
  // "see ", "you" and " soon".
  const end = hit + query.length
  return (
    <span className={row.preview}>
      {part.slice(0, hit)}
      <mark className={css.hit}>{part.slice(hit, end)}</mark>
      {part.slice(end)}
    </span>
  )
}
