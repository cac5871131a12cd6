/*
 * Shows a contact that somebody sent, with a button to write and a link to dial. Writing looks for
 * a chat in the store, else fetches the user, asks the reader if the usernames differ, and only
 * then creates a chat where there was none. The opening itself is left to window events.
 */
import type { User } from "@contract/user.ts"
import { raise } from "@/core/base/window-events.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useMounted } from "@/core/hooks/use-mounted.ts"
import { api } from "@/core/net/api.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Avatar, askConfirm } from "@/core/ui/kit.ts"
import type { ContactPayload } from "../../shared/message.ts"
import css from "./cards.module.css"

export function ContactCard({ payload }: { payload: ContactPayload }) {
  const { user_id, name, username, avatar, phone } = payload
  const app = useAppStore()
  // Without a user_id the username decides, compared with its case. The reader's own card gets no
  // button to write.
  const isMe = useApp(({ user }) => user.id === user_id || (!user_id && user.username === username))
  const isMounted = useMounted()
  const [write, busy] = useAction(async () => {
    // The button is drawn only with a user_id or a username, so here the username is there.
    if (!user_id) return raise("vm:open-handle", username!)
    const { chats, createDirect } = app.getState()
    const known = chats.find(({ type, peer }) => (type === "direct" || type === "bot") && peer?.id === user_id)
    // The card carries no key, and without one there is no chat with somebody new.
    const person = known?.peer ?? (await api<{ user: User }>(`/api/users/${user_id}`)).user
    // Whoever sent the card can have written any name on it.
    if (username && person.username?.toLowerCase() !== username.toLowerCase()) {
      const text = `На карточке @${username}, а откроется чат с @${person.username}.`
      if (!(await askConfirm({ title: "Имя не совпадает", text, confirmLabel: "Открыть" }))) return
    }
    // Comes after the question, so that a refusal leaves no new chat behind.
    const chat = known ?? (await createDirect(person))
    // The steps above take time: a card that is gone by now must not pull the reader into a chat.
    if (isMounted()) raise("vm:open-chat", chat.id)
  })
  // Keeps digits and plus signs for the link: "+1 (23) 45-67" becomes "+1234567". If nothing is
  // left, the link isn't drawn.
  const number = phone?.replace(/[^\d+]/g, "")
  return (
    <div className={css.contact}>
      <div className={css.card}>
        <Avatar user={{ display_name: name, avatar }} size={44} />
        <div className={css.about}>
          <b>{name || "Контакт"}</b>
          <span>{[username && `@${username}`, phone].filter(Boolean).join(" · ")}</span>
        </div>
      </div>
      <div className={css.buttons}>
        {!isMe && (user_id || username) && (
          <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void write()}>
            Написать
          </button>
        )}
        {number && (
          <a className="btn ghost sm" href={`tel:${number}`}>
            Позвонить
          </a>
        )}
      </div>
    </div>
  )
}
