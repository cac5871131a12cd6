import { useEffect } from "react"
import { loadConversation } from "@/core/chats/conversation-loader.ts"
import { getSessionId } from "@/core/net/session.ts"
import { openDeal } from "@/core/notifications/open-deal.ts"
import type { ShellParts } from "./shell-parts.ts"

/** Tells the person what the server reports beside messages. */
export function useNotices({ app, place, toast }: ShellParts): void {
  useEffect(() => {
    const { on } = app.getState()

    async function openMessage(chatId: number, messageId: number | undefined) {
      const conversation = await loadConversation().catch(() => null)
      if (messageId) conversation?.setPendingJump(chatId, messageId)
      place.openChat(chatId)
    }

    const stops = [
      on("notice", ({ text }) => text && toast(text, "info")),
      on("reminder", ({ chat_id: chatId, message_id: messageId, where }) => {
        if (!chatId) return
        navigator.vibrate?.([30, 60, 30])
        const text = `⏰ Напоминание: сообщение${where ? ` в чате «${where}»` : ""} — открыть`
        toast(text, "info", 10_000, () => void openMessage(chatId, messageId))
      }),
      on("p2p:notice", (notice) => {
        if (!notice.text || document.visibilityState !== "visible") return
        const deal = Number(notice.order_id) || 0
        toast(notice.text, "info", 5_000, deal ? () => openDeal(deal, notice.case) : undefined)
      }),
      on("call:request-answered", ({ request, from_user }) => {
        if (request?.status !== "allowed") return
        toast(`${from_user?.display_name || "Собеседник"} разрешил(а) вам звонить — можно позвонить`, "success")
      }),
      on("session:new", (session) => {
        if (session.session_id && session.session_id !== getSessionId()) place.setState({ newSession: session })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, place, toast])
}
