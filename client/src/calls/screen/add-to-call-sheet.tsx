import type { User, UsersReply } from "@contract/user.ts"
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, Empty, LoadError, Row, Sheet, Spinner } from "@/core/ui/kit.ts"

interface Props {
  /** Not to be offered. */
  exclude?: number[]
  onPick: (user: User) => Promise<void>
  onClose: () => void
}

export const cleanQuery = (text: string) => text.trim().toLowerCase().replace(/^@/, "")

export function AddToCallSheet({ exclude = [], onPick, onClose }: Props) {
  const [text, setText] = useState("")
  const [picking, setPicking] = useState<number | null>(null)
  const query = cleanQuery(text)
  const [settled, setSettled] = useState("")
  useEffect(() => {
    const timer = setTimeout(setSettled, 250, query)
    return () => clearTimeout(timer)
  }, [query])
  const wanted = query.length >= 2 && settled === query ? query : ""
  const { data, error, reload } = useLoad(
    async () => (wanted ? (await api<UsersReply>(`/api/users?q=${encodeURIComponent(wanted)}`)).users : []),
    [wanted],
  )
  const chats = useApp((app) => app.chats)

  const fits = ({ username, display_name }: User) =>
    !query || username.includes(query) || display_name.toLowerCase().includes(query)
  const known = chats.flatMap(({ type, peer }) => (type === "direct" && peer && fits(peer) ? [peer] : []))
  const offered = [...known, ...(wanted ? (data ?? []) : [])].filter(
    ({ id, is_bot }, i, all) => !is_bot && !exclude.includes(id) && all.findIndex((one) => one.id === id) === i,
  )

  const [pick, busy] = useAction(async (user: User) => {
    setPicking(user.id)
    try {
      await onPick(user)
    } finally {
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
        ) : data && settled === query ? (
          <Empty icon="search" title="Никого не найдено" text="Проверьте @имя" />
        ) : (
          <Spinner />
        ))
      )}
      <div className="list">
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
