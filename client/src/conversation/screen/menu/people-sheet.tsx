/*
 * Lists people connected with one message in a sheet, in one of two ways. Readers are worked out
 * from the message and the chat's member list, while reactors are fetched from the server by
 * message id. The sheet is open as long as the tools store holds `people`, so closing means
 * setting that field to null. A failed fetch takes the same way out: it is told in a toast and
 * then closes the sheet.
 */
import type { ReactorsReply } from "@contract/message.ts"
import type { User } from "@contract/user.ts"
import { useEffect } from "react"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import type { ToolsState } from "../../model/message-tools.ts"
import { useChat, useOpenScreen } from "../../model/open-screen.ts"
import { formatReadTime, readersOf } from "../../model/read-status.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"
import css from "./people-sheet.module.css"

/** Who has read a message, or who has reacted to it. */
export function PeopleSheet({ kind, message }: NonNullable<ToolsState["people"]>) {
  const { tools } = useOpenScreen()
  const close = () => tools.setState({ people: null })
  return (
    <Sheet open onClose={close} title={kind === "readers" ? "Прочитали" : "Реакции"}>
      {kind === "readers" ? <Readers message={message} /> : <Reactors message={message} onFail={close} />}
    </Sheet>
  )
}

/**
 * One shared array, so the selector in `Readers` returns the same reference while `members` is
 * missing. A new `[]` on each call would look like a changed value to a comparison by identity.
 */
const NO_ONE: User[] = []

function Readers({ message }: { message: ChatMessage }) {
  const members = useChat((chat) => chat.members ?? NO_ONE)
  // Without a server id nothing is listed, and the sheet stays open with only its title.
  if (!hasServerId(message)) return null
  return (
    <div className="list">
      {readersOf(message).map(({ user_id, read_at }) => {
        // A reader who is not among the loaded members still gets a row, under a general name and
        // with no username.
        const user = members.find(({ id }) => id === user_id) ?? { display_name: "Участник", username: "" }
        return (
          <Row
            key={user_id}
            left={<Avatar user={user} size={40} />}
            title={shownName(user)}
            sub={formatReadTime(read_at)}
          />
        )
      })}
    </div>
  )
}

function Reactors({ message, onFail }: { message: ChatMessage; onFail: () => void }) {
  const { toast } = useOpenScreen()
  const myId = useApp((app) => app.user.id)
  const { data, error } = useLoad(
    (signal) => api<ReactorsReply>(`/api/messages/${message.id}/reactions`, { signal }),
    [message.id],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once
  useEffect(() => {
    // Depends on `error` alone: `onFail` is a new function on each render of the parent, and
    // listing it could repeat the toast.
    if (!error) return
    tellFailure(toast, error)
    onFail()
  }, [error])

  // Also covers a failed load, for the moment until the effect above has closed the sheet.
  if (!data) return <Waiting />
  if (data.users.length === 0) return <Empty icon="smile" title="Реакций нет" />
  return (
    <div className="list">
      {data.users.map((user) => (
        <Row
          key={user.id}
          left={<Avatar user={user} size={40} />}
          title={user.id === myId ? "Вы" : shownName(user)}
          sub={user.username && `@${user.username}`}
          right={<span className={css.emoji}>{user.emoji}</span>}
        />
      ))}
    </div>
  )
}
