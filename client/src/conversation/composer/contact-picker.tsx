/*
 * Draws a searchable sheet of people and sends the chosen one as a contact card. The candidates
 * are worked out again on each draw from the app store's chats, users and own user, then narrowed
 * by the typed text. A click builds the payload, hands it to onSend and closes the sheet at once,
 * without waiting for an outcome.
 */
import type { User } from "@contract/user.ts"
import { useEffect, useState } from "react"
import { plainName } from "@/core/base/format.ts"
import type { AppContextValue } from "@/core/chats/app-store.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar, Empty, Row, SearchField, Sheet } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import type { ContactPayload } from "../shared/message.ts"
import css from "./contact-picker.module.css"

const MOST_ROWS = 80

/** Whose card can be sent: who is written with, who is known, and oneself. */
function contactCandidates({ chats, users, user }: Pick<AppContextValue, "chats" | "users" | "user">): User[] {
  const peers = chats.flatMap(({ type, saved, peer }) => (type === "direct" && !saved && peer ? [peer] : []))
  const people = new Map<number, User>()
  // The first record of an id wins, and chat partners come before the other users: peers 7, 3 and
  // users 3, 9 give 7, 3, 9.
  for (const person of [...peers, ...users]) if (!person.is_bot && !people.has(person.id)) people.set(person.id, person)
  if (!people.has(user.id)) people.set(user.id, user)
  return [...people.values()]
}

interface Props {
  onSend: (contact: ContactPayload) => void
  onClose: () => void
}

export function ContactPicker({ onSend, onClose }: Props) {
  const { loadUsers } = useAppStore().getState()
  const { myId, ...known } = useApp(({ chats, users, user }) => ({ chats, users, user, myId: user.id }))
  const [text, setText] = useState("")
  useEffect(() => {
    // Without the whole list, the people who are known already are shown.
    loadUsers().catch(() => {})
  }, [loadUsers])

  const wanted = plainName(text).toLowerCase()
  // The cut comes after the filter, so with 200 candidates the last ones aren't drawn at first but
  // can still be found by typing.
  const found = contactCandidates(known)
    .filter(({ display_name, username }) =>
      [display_name, username].some((name) => name?.toLowerCase().includes(wanted)),
    )
    .slice(0, MOST_ROWS)
  return (
    <Sheet open tall title="Отправить контакт" onClose={onClose}>
      <SearchField text={text} onChange={setText} placeholder="Поиск по имени или @логину" />
      {found.length === 0 && <Empty icon="users" title="Никого не нашли" />}
      <div className={`list ${css.found}`}>
        {found.map((person) => {
          const name = shownName(person)
          return (
            <Row
              key={person.id}
              left={<Avatar user={person} size={44} />}
              title={person.id === myId ? `${name} (вы)` : name}
              sub={person.username && `@${person.username}`}
              onClick={() => {
                // A missing username or avatar becomes null, so the payload carries both keys
                // either way.
                const { id: user_id, username = null, avatar = null } = person
                onSend({ t: "contact", user_id, name, username, avatar })
                onClose()
              }}
            />
          )
        })}
      </div>
    </Sheet>
  )
}
