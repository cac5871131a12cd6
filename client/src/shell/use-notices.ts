/*
 * Subscribes to server events and turns them into toasts or into requests in the `place` store,
 * which the overlays then show. All subscriptions start in one effect and end together in its
 * cleanup.
 */
import { useEffect } from "react"
import { getSessionId } from "@/core/net/session.ts"
import { openSubject } from "@/core/notifications/open-notified.ts"
import { isDealShown, untilShown } from "@/exchange/shared/shown-deals.ts"
import type { ShellParts } from "./shell-parts.ts"

/** Tells the person what the server reports beside messages. */
export function useNotices({ app, place, toast }: ShellParts): void {
  useEffect(() => {
    const { on } = app.getState()

    const stops = [
      on("notice", ({ text }) => text && toast(text, "info")),
      on("reminder", ({ chat_id, message_id: msg_id, where }) => {
        // Without a chat there is nothing to open, so the reminder makes neither a vibration nor a
        // toast.
        if (!chat_id) return
        navigator.vibrate?.([30, 60, 30])
        const text = `⏰ Напоминание: сообщение${where ? ` в чате «${where}»` : ""} — открыть`
        toast(text, "info", 10_000, () => void openSubject({ type: "reminder", chat_id, msg_id }))
      }),
      on("p2p:notice", ({ text, order_id, case: p2p_case }) => {
        // Dropped while the page is hidden or when the deal in question is already on the screen.
        if (!text || document.visibilityState !== "visible" || isDealShown(order_id)) return
        // A notice without an order still appears, but pressing it opens nothing.
        const open = order_id ? () => void openSubject({ order_id, p2p_case }) : undefined
        toast(text, "info", 5_000, open, untilShown(order_id))
      }),
      on("call:request-answered", ({ request, from_user }) => {
        // Other answers to the request pass without a toast.
        if (request?.status !== "allowed") return
        toast(`${from_user?.display_name || "Собеседник"} разрешил(а) вам звонить — можно позвонить`, "success")
      }),
      on("session:new", (session) => {
        // The event may be about this very session, which needs no warning.
        if (session.session_id && session.session_id !== getSessionId()) place.setState({ newSession: session })
      }),
      // The event comes once, and the screen for it may still have to load: the request is kept.
      on("staff:open", ({ kind, id }) => {
        if (kind === "kyc" && id) place.setState({ identityCheck: { id } })
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, place, toast])
}
