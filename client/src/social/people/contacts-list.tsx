/*
 * Lists the user's contacts and lets them open a chat, remove a person or add one. The list comes
 * from useLoad; a removal edits the loaded data in place, while an addition loads it again.
 * Opening and removing are actions of the list, handed down to the rows, which hold no state
 * themselves.
 */
import type { Chat } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import { useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Avatar, askConfirm, Empty, Icon, IconBtn, Row, Waiting } from "@/core/ui/kit.ts"
import { loadContacts } from "../shared/contacts.ts"
import { AddContactSheet } from "./add-contact-sheet.tsx"
import css from "./contacts-list.module.css"

/** The people whom the user added by hand. */
export function ContactsList({ onOpenChat }: { onOpenChat: (chat: Chat) => void }) {
  const createDirect = useApp((app) => app.createDirect)
  const { data: contacts, error, reload, setData } = useLoad(loadContacts, [])
  const [adding, setAdding] = useState(false)
  const isMounted = useMounted()

  const [open, busy] = useAction(async (contact: User) => {
    const chat = await createDirect(contact)
    // Creating the chat takes time. If the list has been left meanwhile, the chat must not open
    // over whatever the user went on to.
    if (isMounted()) onOpenChat(chat)
  })
  // The request goes out after the user confirms, and the row disappears after the request
  // succeeds, so a failed removal leaves the list as it was.
  const [remove] = useAction(async ({ id, display_name }: User) => {
    const sure = await askConfirm({
      title: "Убрать из контактов?",
      text: `${display_name} не получит уведомления.`,
      confirmLabel: "Убрать",
      danger: true,
    })
    if (!sure) return
    await api(`/api/contacts/${id}`, { method: "DELETE" })
    // Filters the data as it is now and not as it was at the click, since a reload may have
    // replaced it during the wait. Missing data counts as an empty list.
    setData((old = []) => old.filter((contact) => contact.id !== id))
  })

  return (
    <div className={css.contacts}>
      <button type="button" className="btn ghost block" onClick={() => setAdding(true)}>
        <Icon name="plus" size={18} />
        Добавить контакт по @имени
      </button>
      {contacts ? (
        contacts.length > 0 ? (
          <div className={`list ${css.list}`} aria-busy={busy}>
            {contacts.map((contact) => (
              <Contact key={contact.id} contact={contact} onOpen={open} onRemove={remove} />
            ))}
          </div>
        ) : (
          <Empty
            icon="users"
            title="Контактов пока нет"
            text="Сюда попадают только те, кого вы сами добавили. Переписка никого не записывает. Человек об этом не узнает."
          />
        )
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
      <AddContactSheet
        open={adding}
        onClose={() => setAdding(false)}
        onAdded={() => {
          setAdding(false)
          // The sheet passes no contact back, so the new row has to come from loading the list
          // again.
          void reload()
        }}
      />
    </div>
  )
}

interface ContactProps {
  contact: User
  onOpen: (contact: User) => void
  onRemove: (contact: User) => void
}

/**
 * The user's own alias takes the title, followed by the display name; without an alias the display
 * name stands alone.
 */
function Contact({ contact, onOpen, onRemove }: ContactProps) {
  const { display_name, alias, username, city, online } = contact
  return (
    <Row
      left={<Avatar user={contact} size={42} {...(online && { online })} />}
      title={
        <>
          {alias || display_name}
          {alias && <span className={css.ownName}> · {display_name}</span>}
        </>
      }
      sub={`@${username}${city ? ` · ${city}` : ""}`}
      onClick={() => onOpen(contact)}
      right={
        <IconBtn
          name="close"
          size={18}
          title="Убрать из контактов"
          onClick={(event) => {
            // The button lies inside the row, whose own click opens the chat. Without this,
            // removing a person would open a chat with them too.
            event.stopPropagation()
            onRemove(contact)
          }}
        />
      }
    />
  )
}
