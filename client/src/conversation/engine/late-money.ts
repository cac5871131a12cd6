import type { AppStore } from "@/core/chats/app-store.ts"
import { finishGiveaways } from "@/wallet/shared/giveaways.ts"

/** Tells the groups of giveaways whose answer came after their sheet was gone. */
export async function sendLateGiveaways(app: AppStore): Promise<void> {
  const chatOf = (id: number) => app.getState().chats.find((chat) => chat.id === id)
  await finishGiveaways(
    (chatId) => chatOf(chatId)?.name,
    async (giveaway, chatId) => {
      const { createConversation } = await import("./create-conversation.ts")
      const chat = chatOf(chatId)
      // Never started: it only sends.
      if (chat) await createConversation({ app, chat }).sendGiveaway(giveaway)
    },
  )
}
