/*
 * Searches the server for people, bots, groups and channels, and drops those the user already has.
 * A press on a person or bot creates the direct chat, while a group or channel goes through the
 * join sheet first. Both ways end in open, which clears the search and then opens the chat. When
 * nothing is left, the text depends on whether the user's own chats matched.
 */
import type { Chat, FoundChat } from "@contract/chat.ts"
import type { SearchReply, User } from "@contract/user.ts"
import { useRef, useState } from "react"
import { memberCountText, subscriberCountText } from "@/conversation/shared/chat-rights.ts"
import { sleep } from "@/core/base/async.ts"
import { plainName } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Icon, LoadError, PremiumStar, Row } from "@/core/ui/kit.ts"
import { JoinByLinkSheet, MyContactSheet } from "@/screens.ts"
import css from "./found.module.css"

/**
 * Milliseconds to wait after a change of the text before asking the server.
 */
const PAUSE_MS = 300
const SHORTEST = 2

interface Props {
  text: string
  /** The search found some of the user's own chats. */
  hasOwn: boolean
  /** The open chat. */
  activeId: number | null
  onClear: () => void
  onOpen: (chat: Chat) => void
}

/**
 * Joins what there is and skips the rest: lineOf(null, "5", "news") gives "5 · news", with no
 * stray dot.
 */
const lineOf = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(" · ")

/** People, bots, groups and channels that the user has no chat with yet. */
export function FoundElsewhere({ text, hasOwn, activeId, onClear, onOpen }: Props) {
  const query = text.trim()
  const isLong = plainName(query).length >= SHORTEST
  const { data, error, reload } = useLoad(
    async (signal) => {
      // Hooks can't be skipped, so a short query is turned away inside the load and gives null.
      if (!isLong) return null
      // The signal goes to the pause as well as to the request, so that a load given up while
      // typing can end in either.
      await sleep(PAUSE_MS, signal)
      return api<SearchReply>(`/api/search?q=${encodeURIComponent(query)}`, { signal })
    },
    [query, isLong],
  )
  const chats = useApp((app) => app.chats)
  const createDirect = useApp((app) => app.createDirect)
  // Id of the found group or channel whose join sheet is open; null when none is.
  const [joining, setJoining] = useState<number | null>(null)
  const [inviting, setInviting] = useState(false)
  const open = (chat: Chat) => {
    onClear()
    onOpen(chat)
  }
  const isMounted = useMounted()
  // A ref, because write goes on after an await, where the activeId of its own draw would be out
  // of date.
  const active = useRef(activeId)
  active.current = activeId
  const [write] = useAction(async (user: User) => {
    // Remembered before the wait and compared after it. If the user went from chat 5 to chat 8
    // meanwhile, the new chat is created but not opened.
    const before = active.current
    const chat = await createDirect(user)
    // Whoever has gone on to another chat would write to the wrong person.
    if (isMounted() && active.current === before) open(chat)
  })

  if (!isLong) return null
  // Data comes first: an error is shown only when there is nothing else to show. While loading,
  // the section stays empty.
  if (!data) return error ? <LoadError error={error} onRetry={() => void reload()} /> : null
  // Ids of the people and bots behind existing chats, archived ones included. Group and channel
  // peers don't count, as those are compared by chat id.
  const known = new Set(
    chats.flatMap(({ type, peer }) => ((type === "direct" || type === "bot") && peer ? [peer.id] : [])),
  )
  const isNew = ({ id }: User) => !known.has(id)
  // Groups and channels are matched by chat id, people and bots by their own id. With a direct
  // chat whose peer is 9, user 9 drops out here.
  const found = {
    chats: data.chats.filter(({ id }) => !chats.some((chat) => chat.id === id)),
    bots: data.bots.filter(isNew),
    users: data.users.filter(isNew),
  }
  // Counted after the filtering, so a reply made up of chats the user already has is treated as
  // empty.
  const isEmpty = found.chats.length + found.bots.length + found.users.length === 0
  return (
    <>
      <h2 className="section-h">Глобальный поиск</h2>
      {isEmpty && hasOwn && <p className={css.note}>Больше ничего не найдено</p>}
      {isEmpty && !hasOwn && (
        <div className={css.note}>
          <p>Ничего не найдено. Ищите по @имени или названию</p>
          <button type="button" className="btn ghost sm" onClick={() => setInviting(true)}>
            Друга ещё нет здесь? Пригласите
          </button>
        </div>
      )}
      {!isEmpty && (
        <div className={`list ${css.people}`}>
          {found.chats.map((chat) => (
            <FoundChatRow key={chat.id} chat={chat} onClick={() => setJoining(chat.id)} />
          ))}
          {found.bots.map((bot) => (
            <Row
              key={bot.id}
              left={<Avatar user={bot} size={42} />}
              title={
                <>
                  {bot.display_name} <Icon name="bot" size={14} className={css.kind} />
                </>
              }
              sub={lineOf(`@${bot.username}`, bot.about?.slice(0, 60) || "бот")}
              onClick={() => void write(bot)}
            />
          ))}
          {found.users.map((user) => (
            <Row
              key={user.id}
              left={<Avatar user={user} size={42} online={user.online} />}
              title={
                <>
                  {user.display_name} <PremiumStar user={user} size={14} />
                </>
              }
              sub={`@${user.username}`}
              onClick={() => void write(user)}
            />
          ))}
        </div>
      )}
      {joining !== null && <JoinByLinkSheet query={{ id: joining }} onClose={() => setJoining(null)} onJoined={open} />}
      {inviting && <MyContactSheet onClose={() => setInviting(false)} />}
    </>
  )
}

/**
 * A group or channel the user may not be in yet, so a press leads to joining and not straight to
 * the chat.
 */
function FoundChatRow({ chat, onClick }: { chat: FoundChat; onClick: () => void }) {
  const { type, name, avatar, username, members_count, about } = chat
  const isChannel = type === "channel"
  return (
    <Row
      left={<Avatar user={{ display_name: name, avatar }} size={42} />}
      title={
        <>
          <Icon name={isChannel ? "megaphone" : "users"} size={14} className={css.kind} /> {name}
        </>
      }
      sub={lineOf(
        username && `@${username}`,
        (isChannel ? subscriberCountText : memberCountText)(members_count),
        about?.slice(0, 50),
      )}
      onClick={onClick}
    />
  )
}
