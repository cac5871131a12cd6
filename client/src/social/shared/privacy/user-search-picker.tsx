/*
 * Lets the person find a user by name and hands the chosen one to `onPick`. The typed text is
 * trimmed into a query, and a change of the query starts a new load, which pauses before it asks
 * the server. The sheet doesn't close itself after a pick: that is left to the caller.
 */
import type { SearchReply, User } from "@contract/user.ts"
import { useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, LoadError, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { peerName } from "@/core/ui/person.ts"
import css from "./privacy.module.css"

interface Props {
  title: string
  onPick: (user: User) => void
  onClose: () => void
}

export function UserSearchPicker({ title, onPick, onClose }: Props) {
  const [text, setText] = useState("")
  const query = text.trim()
  const tooShort = query.replace(/^@/, "").length < 2
  const { data, error, loading, reload } = useLoad(
    async (signal) => {
      if (tooShort) return []
      // The pause comes before the request and shares its signal, so a load aborted while the
      // person is still typing can end before anything is sent.
      await sleep(250, signal)
      return (await api<SearchReply>(`/api/search?q=${encodeURIComponent(query)}`, { signal })).users
    },
    [query, tooShort],
  )
  // Short text empties the list at once, without waiting for the load to replace what a longer
  // query found.
  const found = tooShort ? [] : (data ?? [])
  return (
    <Sheet open title={title} onClose={onClose}>
      <input
        className="input"
        value={text}
        maxLength={64}
        placeholder="@имя или имя"
        aria-label="@имя или имя"
        autoCapitalize="none"
        autoComplete="off"
        // biome-ignore lint/a11y/noAutofocus: there is nothing else to begin with
        autoFocus
        onChange={({ target }) => setText(target.value)}
      />
      {tooShort ? (
        <p className="hint">Введите хотя бы две буквы</p>
      ) : loading ? (
        <Waiting />
      ) : error ? (
        <LoadError error={error} onRetry={() => void reload()} />
      ) : (
        found.length === 0 && <p className="hint">Никого не нашли</p>
      )}
      {!loading && found.length > 0 && (
        <div className={`list ${css.found}`}>
          {found.map((user) => (
            <Row
              key={user.id}
              left={<Avatar user={user} size={30} />}
              title={peerName(user)}
              sub={`@${user.username}`}
              onClick={() => onPick(user)}
            />
          ))}
        </div>
      )}
    </Sheet>
  )
}
