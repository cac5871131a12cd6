/*
 * Asks for a time and posts a reminder about one message to the server. The picking is left to the
 * send-later sheet, given other words here, and its choice comes back through `remind`. Only the
 * chat id, the message id and the time are sent, none of the message's text.
 */
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { toServiceTime } from "@/core/net/service-clock.ts"
import { SendLaterSheet } from "../../composer/send-later-sheet.tsx"
import { useOpenScreen } from "../../model/open-screen.ts"
import { sendTimeLabel } from "../../model/send-time.ts"
import type { ServerChatMessage } from "../../shared/message.ts"

export function RemindSheet({ message }: { message: ServerChatMessage }) {
  const { tools, chatId, toast } = useOpenScreen()
  const once = useOneEffect()
  const close = () => tools.setState({ reminding: null })
  const remind = async (date: Date) => {
    // A failed request throws here, so the toast and the close are skipped: the sheet stays open
    // and the rejection goes to whoever called `onPick`.
    await once(
      [message.id, date],
      (idemKey, body) => api("/api/reminders", { method: "POST", body, idemKey }),
      async () => ({ chat_id: chatId, message_id: message.id, at: toServiceTime(date) }),
    )
    toast(`Напомню ${sendTimeLabel(date)}`, "success")
    close()
  }
  return (
    <SendLaterSheet
      title="Напомнить о сообщении"
      action="Напомнить"
      note="В это время придёт уведомление и откроет чат на этом сообщении. Сервер знает только время, а не текст."
      soon
      onClose={close}
      onPick={remind}
    />
  )
}
