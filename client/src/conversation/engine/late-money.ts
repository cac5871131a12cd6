import type { AppStore } from "@/core/chats/app-store.ts"
import { finishGiveaways } from "@/wallet/shared/giveaways.ts"
import { findLateTransfers } from "@/wallet/shared/late-transfers.ts"

/** Tells the chats of giveaways and transfers whose answer never came, or came after their sheet was gone. */
export async function sendLateMoney(app: AppStore): Promise<void> {
  const chatOf = (id: number) => app.getState().chats.find((chat) => chat.id === id)
  const writeTo = async (chatId: number) => {
    const { createConversation } = await import("./create-conversation.ts")
    const chat = chatOf(chatId)
    // Never started: it only sends.
    return chat && createConversation({ app, chat })
  }
  await Promise.all([
    finishGiveaways(
      (chatId) => chatOf(chatId)?.name,
      async (giveaway, chatId) => (await writeTo(chatId))?.sendGiveaway(giveaway),
    ),
    findLateTransfers(async (payment, chatId) => {
      const chat = await writeTo(chatId)
      await chat?.sendPayment(payment)
      return chat !== undefined
    }),
  ])
}
