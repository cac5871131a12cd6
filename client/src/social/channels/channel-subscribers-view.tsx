/*
 * Lists a channel's subscribers with a search, and lets the owner change roles, remove people or
 * hand the channel over. The search text drives the loading: each change starts a new request
 * after a short pause. Every row runs its own actions and then calls the list's reload, whether
 * the request succeeded or failed, so what is shown comes from the server and not from a local
 * guess.
 */
import type { SubscribersReply } from "@contract/channels.ts"
import type { Chat, ChatReply } from "@contract/chat.ts"
import { useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Empty, IconBtn, Row, SearchField, useToast, Waiting } from "@/core/ui/kit.ts"
import css from "./channels.module.css"

/**
 * Taken from the reply's own type, so a change to the contract reaches the rows through the type
 * checker.
 */
type Subscriber = SubscribersReply["subscribers"][number]

const PAUSE_MS = 250
/**
 * Null for an ordinary member means that no chip is drawn.
 */
const CHIPS = { owner: "владелец", admin: "админ", member: null }

export function ChannelSubscribersView({ chat, isOwner }: { chat: Chat; isOwner: boolean }) {
  const [text, setText] = useState("")
  const { data, error, reload } = useLoad(
    async (signal) => {
      // Waits for a break in typing before asking the server. An empty text skips the pause, so
      // the full list comes at once on opening or after clearing the search. The pause gets the
      // same signal as the request, so one abort can cover both.
      if (text) await sleep(PAUSE_MS, signal)
      // An empty text yields an empty string and the address gets no query at all. Encoding keeps
      // characters such as "&" or "#" inside the search value.
      const query = text && `?q=${encodeURIComponent(text)}`
      return (await api<SubscribersReply>(`/api/channels/${chat.id}/subscribers${query}`, { signal })).subscribers
    },
    [chat.id, text],
  )
  return (
    <>
      <SearchField text={text} onChange={setText} placeholder="Поиск подписчиков" />
      {(error || !data) && <Waiting error={error} onRetry={reload} />}
      {!error && data?.length === 0 && <Empty icon="users" title="Никого не найдено" />}
      {!error && data && data.length > 0 && (
        <div className={`list ${css.found}`}>
          {data.map((person) => (
            <Person key={person.id} chat={chat} person={person} isOwner={isOwner} onChanged={reload} />
          ))}
        </div>
      )}
    </>
  )
}

interface PersonProps {
  chat: Chat
  person: Subscriber
  isOwner: boolean
  onChanged: () => Promise<void>
}

/**
 * One row. The controls appear only for an owner looking at someone who is not the owner; handing
 * over further requires an admin in a channel that is neither adult nor banned.
 */
function Person({ chat, person, isOwner, onChanged }: PersonProps) {
  const { id, display_name, username, online, role } = person
  const myId = useApp((app) => app.user.id)
  const toast = useToast()
  const app = useAppStore()
  const path = `/api/channels/${chat.id}`
  // Without an answer it may have been done all the same.
  const thenLook = (request: Promise<unknown>) => request.finally(onChanged)
  // Posts a change and passes the reply to the store. Because finally waits for the reload's
  // promise, the calling action stays busy until the list is fresh, and a failed request still
  // rejects afterwards.
  const change = (way: string, body: object) =>
    thenLook(app.getState().showAnswer(api<ChatReply>(`${path}/${way}`, { method: "POST", body })))
  const [setRole, settingRole] = useAction((next: "admin" | "member") => change("admins", { user_id: id, role: next }))
  const [handOver, handing] = useAction(async () => {
    const sure = await askConfirm({
      title: `Передать канал ${display_name}?`,
      text: "Он станет владельцем: настройки, админы, удаление канала. Вы останетесь администратором. Вернуть канал сможет только новый владелец.",
      confirmLabel: "Передать канал",
    })
    // Nothing has been sent yet, so declining leaves the channel as it was.
    if (!sure) return
    await change("owner", { user_id: id })
    toast(`Владелец канала теперь ${display_name}`, "success")
  })
  // Unlike the role changes, the reply is not passed to the store; the reload alone updates the
  // list.
  const [remove, removing] = useAction(async () => {
    await thenLook(api(`${path}/subscribers/${id}`, { method: "DELETE" }))
    toast("Удалён из канала")
  })
  // One lock for the row's three actions, so a removal cannot be started while a role change is
  // under way. Other rows keep their own.
  const busy = settingRole || handing || removing
  return (
    <Row
      left={<Avatar user={person} size={30} online={online} />}
      title={
        <>
          {display_name}
          {id === myId && " (вы)"} {CHIPS[role] && <span className="chip">{CHIPS[role]}</span>}
        </>
      }
      sub={`@${username}`}
      right={
        isOwner &&
        role !== "owner" && (
          <>
            <button
              type="button"
              className="btn ghost sm"
              disabled={busy}
              onClick={() => void setRole(role === "admin" ? "member" : "admin")}
            >
              {role === "admin" ? "Снять" : "Админ"}
            </button>
            <IconBtn name="close" size={18} title="Удалить" disabled={busy} onClick={() => void remove()} />
          </>
        )
      }
    >
      {isOwner && role === "admin" && !chat.adult && !chat.banned && (
        <div className={css.controls}>
          <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void handOver()}>
            Сделать владельцем
          </button>
        </div>
      )}
    </Row>
  )
}
