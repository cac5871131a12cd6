/*
 * Finds the group or channel that a link, a name or an id leads to, shows its facts, and takes the
 * reader in. A channel is joined directly, after a question about age where the server asks for
 * it. A group answers either with membership or with a request that waits for an administrator. A
 * joined chat is put in the app's chat list before the sheet closes and the caller is told.
 */
import type { Chat, ChatReply, FoundChat, JoinGroupReply, ResolvedChatReply } from "@contract/chat.ts"
import { useState } from "react"
import { memberCountText, subscriberCountText } from "@/conversation/shared/chat-rights.ts"
import { REVIEW_MODE } from "@/core/base/config.ts"
import { pluralRu } from "@/core/base/format.ts"
import { putChat } from "@/core/chats/chat-list.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { ApiError, api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"
import { Avatar, Icon, Sheet, Waiting } from "@/core/ui/kit.ts"
import css from "./join-by-link-sheet.module.css"
import { AdultConfirmSheet } from "./shared/adult-confirm-sheet.tsx"

/**
 * The name of the one field becomes the search parameter, so it has to be the name that the server
 * expects.
 */
type Query = { invite: string } | { username: string } | { id: number }

interface Props {
  query: Query
  /** The sheet has closed itself. */
  onJoined: (chat: Chat) => void
  onClose: () => void
}

/**
 * Facts that don't apply come out as false, undefined or empty and are filtered away before
 * joining. Posts are compared with undefined, so that a channel with 0 posts still says so.
 */
function factsOf({ type, members_count, username, posts, adult }: FoundChat): string {
  return [
    (type === "group" ? memberCountText : subscriberCountText)(members_count),
    username && `@${username}`,
    posts !== undefined && pluralRu(posts, "пост", "поста", "постов"),
    adult && !REVIEW_MODE && "18+",
  ]
    .filter(Boolean)
    .join(" · ")
}

/** What a link leads to, and the way in. */
export function JoinByLinkSheet({ query, onJoined, onClose }: Props) {
  // As a string it can serve as the dependency below: `{ id: 42 }` becomes "id=42", and a new
  // object with the same content doesn't load again.
  const search = new URLSearchParams(Object.entries(query).map(([name, value]) => [name, String(value)])).toString()
  // A failure with a status is an answer from the server and is shown as its text, while one
  // without a status gets a retry.
  const { data, error, reload } = useLoad(
    (signal) => api<ResolvedChatReply>(`/api/channels/resolve?${search}`, { signal }),
    [search],
  )
  const enter = (chat: Chat) => {
    // Closes before telling the caller, so that whatever the caller opens comes after this sheet.
    onClose()
    onJoined(chat)
  }
  return (
    <Sheet open title={data?.chat.type === "group" ? "Группа" : "Канал"} onClose={onClose}>
      {data ? (
        <Found found={data} query={query} onJoined={enter} />
      ) : error instanceof ApiError && error.status ? (
        <p className="notice">{error.message}</p>
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
    </Sheet>
  )
}

interface FoundProps extends Pick<Props, "query" | "onJoined"> {
  found: ResolvedChatReply
}

function Found({ found: { chat, member }, query, onJoined }: FoundProps) {
  const app = useAppStore()
  const isMounted = useMounted()
  // Null until a request has been sent. From then on the notice stands in place of the button, and
  // `auto` chooses its text.
  const [asked, setAsked] = useState<{ auto: boolean } | null>(null)
  const isGroup = chat.type === "group"

  const open = (joined: Chat) => {
    // Done even if the sheet was closed during the request: the reader has joined, so the chat
    // belongs in the list. Only opening it depends on the sheet still being there.
    app.getState().setChats((chats) => putChat(chats, joined))
    if (isMounted()) onJoined(joined)
  }
  const [asking, setAsking] = useState(false)
  const [join, busy] = useAction(async () => {
    // Read at the press and not while rendering, so a chat that arrived meanwhile is found.
    const known = app.getState().chats.find(({ id }) => id === chat.id)
    // A member whose list has the chat needs no request. A member whose list lacks it goes on and
    // gets the chat from the join reply.
    if (member && known) return onJoined(known)
    // The invite has to go along with the join too; a name or an id has done its work by now, as
    // the path uses the id that was found.
    const body = "invite" in query ? query : {}
    const path = `/api/${isGroup ? "groups" : "channels"}/${chat.id}/join`
    if (!isGroup) {
      const reply = await api<ChatReply>(path, { method: "POST", body }).catch((error: ApiError) => {
        // Just this code is handled here. The catch then gives undefined, so the line after it
        // opens nothing and the action ends without an error while the question is shown.
        if (error.code !== "ADULT_CONFIRM") throw error
        setAsking(true)
      })
      return reply && open(reply.chat)
    }
    const reply = await api<JoinGroupReply>(path, { method: "POST", body })
    // `member` in the reply tells the two outcomes apart: true brings the chat itself, otherwise
    // the request waits for approval.
    if (reply.member) open(reply.chat)
    else setAsked(reply)
  })

  return (
    <div className={css.found}>
      <Avatar user={{ display_name: chat.name, avatar: chat.avatar }} size={88} />
      <h3>{chat.name}</h3>
      <p className={css.facts}>{factsOf(chat)}</p>
      {asking && (
        <AdultConfirmSheet
          title="Канал 18+"
          text="Этот канал только для совершеннолетних. Подтвердите, что вам есть 18 лет — спросим один раз."
          refuse="Мне нет 18"
          onClose={() => setAsking(false)}
          onDone={() => {
            setAsking(false)
            // Starts the whole join again, as the first attempt ended when the question came up.
            void join()
          }}
        />
      )}
      {chat.about && <p className={`card ${css.about}`}>{chat.about}</p>}
      {asked ? (
        <div className={`card ${css.asked}`}>
          <b>
            <Icon name="check" size={18} /> Заявка отправлена
          </b>
          <p>
            {asked.auto
              ? "В этой группе заявки принимаются сами: как только устройство администратора будет в сети, группа появится в списке чатов. Обычно это секунды."
              : "Когда администратор группы её примет, группа появится в списке чатов."}{" "}
            Ключ шифрования придёт с его устройства — сервер переписку не видит.
          </p>
        </div>
      ) : (
        <>
          <button type="button" className="btn primary block" disabled={busy} onClick={() => void join()}>
            {busy
              ? "…"
              : member
                ? `Открыть ${isGroup ? "группу" : "канал"}`
                : isGroup
                  ? "Подать заявку"
                  : "Подписаться"}
          </button>
          {!member && isGroup && (
            <p className={css.facts}>Группа зашифрована: войти можно, когда администратор примет заявку.</p>
          )}
          {!member && chat.adult && <p className={css.facts}>Канал только для тех, кому есть 18 лет.</p>}
        </>
      )}
    </div>
  )
}
