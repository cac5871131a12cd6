/*
 * Shows a sheet for finding people and adding them to a call. The typed text goes two ways:
 * useFoundPeople searches with it, and a normalised copy filters the peers of direct chats from
 * the app store. Both lists merge into one, and a row's button hands its user to onPick.
 */
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { plainName } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Empty, LoadError, Row, Sheet, Spinner, Waiting } from "@/core/ui/kit.ts"
import { useFoundPeople } from "@/social/shared/use-found-people.ts"
import css from "./group.module.css"

interface Props {
  /** Not to be offered. */
  exclude?: number[]
  /**
   * The spinner and the disabled buttons last until this promise settles.
   */
  onPick: (user: User) => Promise<void>
  onClose: () => void
}

export function AddToCallSheet({ exclude = [], onPick, onClose }: Props) {
  const [text, setText] = useState("")
  const [picking, setPicking] = useState<number | null>(null)
  const query = plainName(text).toLowerCase()
  const { users, loading, error, reload } = useFoundPeople(text, { people: true, bots: false })
  const chats = useApp((app) => app.chats)

  const fits = ({ username, display_name }: User) =>
    !query || username.includes(query) || display_name.toLowerCase().includes(query)
  // An empty query fits everybody, so before typing the list already holds the peers of direct
  // chats.
  const known = chats.flatMap(({ type, peer }) => (type === "direct" && peer && fits(peer) ? [peer] : []))
  // Known peers come first, and a later entry with the same id is dropped: ids 5, 7, 5 become 5,
  // 7. Bots and excluded people are taken out of both sources.
  const offered = [...known, ...(loading ? [] : users)].filter(
    ({ id, is_bot }, i, all) => !is_bot && !exclude.includes(id) && all.findIndex((user) => user.id === id) === i,
  )

  const [pick, busy] = useAction(async (user: User) => {
    // Busy disables the button in each row; this id tells which row shows the spinner.
    setPicking(user.id)
    try {
      await onPick(user)
    } finally {
      // Runs after a failure too, or the spinner's id would stay set.
      setPicking(null)
    }
  })

  return (
    <Sheet open tall className="over-call" title="Добавить в звонок" onClose={onClose}>
      <input
        className="input"
        value={text}
        placeholder="Поиск по имени или @имени"
        aria-label="Поиск по имени или @имени"
        autoCapitalize="none"
        onChange={({ target }) => setText(target.value)}
      />
      {error ? (
        <LoadError error={error} onRetry={reload} />
      ) : (
        offered.length === 0 &&
        (query.length < 2 ? (
          <Empty icon="users" title="Кого позвать?" text="Введите имя или @имя" />
        ) : loading ? (
          <Waiting />
        ) : (
          <Empty icon="search" title="Никого не найдено" text="Проверьте @имя" />
        ))
      )}
      <div className={cls("list", css.found)}>
        {offered.map((user) => (
          <Row
            key={user.id}
            left={<Avatar user={user} size={42} online={user.online} />}
            title={user.display_name}
            sub={`@${user.username}${user.online ? " · в сети" : ""}`}
            right={
              <button type="button" className="btn primary sm" disabled={busy} onClick={() => void pick(user)}>
                {picking === user.id ? <Spinner size={14} /> : "Позвать"}
              </button>
            }
          />
        ))}
      </div>
    </Sheet>
  )
}
