/*
 * Lets the user pick a chat and sends it the open file as a message. The list leaves out chats
 * that take no messages, and offers bots only for pictures and videos. The sending code is
 * imported on the first pick.
 */
import type { Chat } from "@contract/chat.ts"
import { takesMessages } from "@/conversation/shared/chat-rights.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useApp, useAppStore } from "@/core/session/use-app.ts"
import { Sheet, useToast } from "@/core/ui/kit.ts"
import { ChatChoices } from "@/social/shared/chat-choices.tsx"
import type { ViewerFile } from "./deal-files.ts"

interface Props {
  file: ViewerFile
  blob: Blob
  onClose: () => void
  onDone: () => void
}

export function ForwardFileSheet({ file, blob, onClose, onDone }: Props) {
  const { url, name, mime } = file
  const chats = useApp((app) => app.chats)
  const app = useAppStore()
  const toast = useToast()
  // "image/png" gives "image"; "application/pdf" gives undefined and is sent as "file".
  const kind = /^(image|video)\//.exec(mime)?.[1] as "image" | "video" | undefined
  const [send, busy] = useAction(async (chat: Chat) => {
    const { forwardTo } = await import("@/conversation/engine/forward.ts")
    const payload = { t: kind ?? ("file" as const), name, mime, size: blob.size, text: "" }
    await forwardTo(app, chat)({ id: url, payload, meta: {} }, blob)
    toast(`Отправлено в «${chat.name}»`, "success")
    // Reached only after the sending succeeded, so a failure leaves the sheet open for another
    // try.
    onDone()
  })
  return (
    <Sheet open tall title="Переслать в чат" className="over-viewer" onClose={onClose}>
      <div aria-busy={busy}>
        <ChatChoices
          chats={chats.filter((chat) => takesMessages(chat) && (chat.type !== "bot" || kind))}
          placeholder="Поиск по чатам"
          autoFocus
          onPick={(chat) => void send(chat)}
        />
      </div>
    </Sheet>
  )
}
