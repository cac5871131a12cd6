import type { SubscribeReply } from "@contract/channels.ts"
import type { Chat } from "@contract/chat.ts"
import { parseServerTime } from "@/core/base/dates.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { changeChat } from "@/core/chats/chat-list.ts"
import { api } from "@/core/net/api.ts"
import { oneEffect } from "@/core/net/one-effect.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { fmtCoin } from "@/wallet/shared/money.ts"

/** "5 марта"; nothing without a time. */
export const fmtDayMonth = (time: string | null | undefined): string =>
  parseServerTime(time)?.toLocaleDateString("ru-RU", { day: "numeric", month: "long" }) ?? ""

const once = oneEffect()

/** Buys or renews 30 days, after a question. `text`: what they open. False when the person said no. */
export async function subscribeToChannel(app: AppStore, toast: ShowToast, chat: Chat, text: string): Promise<boolean> {
  const price = chat.sub_price ?? 0
  const sure = await askConfirm({ title: "Подписка на канал", text, confirmLabel: `Оплатить ${fmtCoin(price)}` })
  if (!sure) return false
  const path = `/api/channels/${chat.id}/subscribe`
  // Renewals add up: a press after a lost answer must not be a second one.
  const { until } = await once([path, price], (idemKey) =>
    api<SubscribeReply>(path, { method: "POST", body: { expected_price: price }, idemKey }),
  )
  app.getState().setChats((chats) => changeChat(chats, chat.id, (old) => ({ ...old, sub_until: until })))
  toast(`Подписка до ${fmtDayMonth(until)}`, "success")
  return true
}
