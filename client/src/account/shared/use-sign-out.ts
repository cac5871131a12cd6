import { useState } from "react"
import { loadConversation } from "@/core/chats/conversation-loader.ts"
import { useApp } from "@/core/session/use-app.ts"
import { askConfirm } from "@/core/ui/kit.ts"

/** The one way out for a press: with the session goes what was not sent yet, so it asks first. */
export function useSignOut(): [signOut: () => Promise<void>, leaving: boolean] {
  const logout = useApp((app) => app.logout)
  const [leaving, setLeaving] = useState(false)
  const signOut = async () => {
    // When the conversation's code can't be loaded, the warning is shown all the same: better one too many.
    const unsent = await loadConversation()
      .then((conversation) => conversation.hasUnsent())
      .catch(() => true)
    const sure = await askConfirm({
      title: "Выйти?",
      text: `${unsent ? "Сообщения, которые ещё не отправлены, пропадут. " : ""}Переписки и ключи шифрования хранятся на сервере в зашифрованном виде — вернутся, когда вы снова войдёте по логину и паролю. Фото, видео и голосовые останутся на этом телефоне под замком: откроются только в этом аккаунте. Код-пароль и вход по отпечатку на этом телефоне сбросятся.`,
      confirmLabel: "Выйти",
    })
    if (!sure) return
    setLeaving(true)
    await logout()
  }
  return [signOut, leaving]
}
