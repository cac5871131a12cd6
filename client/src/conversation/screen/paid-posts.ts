/*
 * Handles the two purchases offered inside an open chat: unlocking a locked post or album, and
 * subscribing to the channel. Each names its price to the person before paying and reports
 * failures as a toast instead of throwing them to the caller. An unlock puts the messages of the
 * reply straight into the conversation, whereas a subscription changes nothing here.
 */
import type { MessagesReply } from "@contract/message.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { subscribeToChannel } from "@/social/shared/subscription.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import { payOnce } from "@/wallet/shared/pay.ts"
import type { OpenScreen } from "../model/open-screen.ts"
import type { ChatMessage } from "../shared/message.ts"

/** Pays for one post, or for an album as a whole. */
export async function unlockPost({ conversation, toast }: OpenScreen, post: ChatMessage): Promise<void> {
  if (post.payload.t !== "locked") return
  const { price = 0 } = post.payload.locked
  // A missing or one-item list counts as a single post; two items or more make an album. This
  // changes only the wording, as the request names just `post.id`.
  const isAlbum = (post.albumItems?.length ?? 0) > 1
  const sure = await askConfirm({
    title: isAlbum ? "Открыть альбом?" : "Открыть пост?",
    text: `${fmtCoin(price)} спишется с баланса. ${isAlbum ? "Альбом останется" : "Пост останется"} открытым.`,
    confirmLabel: `Открыть за ${fmtCoin(price)}`,
  })
  if (!sure) return
  try {
    // The price shown in the question goes along with the payment, so that what is charged can be
    // held against what was agreed to.
    const agreed = { expected_price: price }
    const { messages } = await payOnce<MessagesReply>(`/api/messages/${post.id}/unlock`, {}, agreed)
    conversation.applyServerMessages(messages)
    toast("Открыто", "success")
  } catch (error) {
    tellFailure(toast, error)
  }
}

/** The history comes anew by itself once the chat's record tells of the subscription. */
export async function subscribeHere({ app, chat, toast }: OpenScreen): Promise<void> {
  const channel = chat()
  const { name, sub_price = 0, closed } = channel
  // A missing price has become 0 by now, so it ends here as well, before any question is asked.
  if (sub_price <= 0) return toast("Подписка в этом канале сейчас недоступна", "error")
  const text = `«${name}» — ${fmtCoin(sub_price)} за 30 дней. Откроет посты для подписчиков${closed ? " и трансляции" : ""}. Сама не продлевается: когда срок выйдет, продлите вручную.`
  await subscribeToChannel(app, toast, channel, text).catch((error) => tellFailure(toast, error))
}
