import type { SubscribeReply } from "@contract/channels.ts"
import type { Chat } from "@contract/chat.ts"
import { fmtDayMonth } from "@/core/base/dates.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { changeChat } from "@/core/chats/chat-list.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"

/** Channels that are being paid for: a press beside the button that rests would buy another 30 days. */
const paying = new Set<number>()

/** Buys or renews 30 days, after a question. `text`: what they open. */
export async function subscribeToChannel(app: AppStore, toast: ShowToast, chat: Chat, text: string): Promise<void> {
  if (paying.has(chat.id)) return
  const price = chat.sub_price ?? 0
  const sure = await askConfirm({ title: "Подписка на канал", text, confirmLabel: `Оплатить ${fmtCoin(price)}` })
  if (!sure) return
  paying.add(chat.id)
  // Renewals add up: a press after a lost answer must not be a second one. Not even when the chat tells meanwhile that
  // the first was paid: whoever read "no connection" presses again to pay once.
  const { until } = await payOnce<SubscribeReply>(
    `/api/channels/${chat.id}/subscribe`,
    {},
    { expected_price: price },
  ).finally(() => paying.delete(chat.id))
  app.getState().setChats((chats) => changeChat(chats, chat.id, (old) => ({ ...old, sub_until: until })))
  toast(`Подписка до ${fmtDayMonth(until)}`, "success")
}
