import { useMounted } from "@/core/hooks/use-mounted.ts"
import { GiftPicker, GiveawaySheet, SendSheet } from "@/screens.ts"
import { useChat, useOpenScreen } from "../model/open-screen.ts"

export type MoneySheet = "transfer" | "gift" | "giveaway"

/**
 * Money for whoever is in the chat. Its message goes out whenever the service has answered, also when the sheet or the
 * chat is closed by then: nobody could take from a giveaway that isn't told of.
 */
export function MoneySheets({ sheet, onClose }: { sheet: MoneySheet; onClose: () => void }) {
  const { chatId, conversation, list } = useOpenScreen()
  const chat = useChat((chat) => chat)
  const isMounted = useMounted()
  const done = () => {
    if (!isMounted()) return
    list.followBottom()
    onClose()
  }

  if (sheet === "giveaway") {
    return (
      <GiveawaySheet
        open
        chat={chat}
        onClose={onClose}
        onCreated={(giveaway) => {
          done()
          void conversation.sendGiveaway(giveaway)
        }}
      />
    )
  }
  if (!chat.peer) return null
  if (sheet === "gift") return <GiftPicker open peer={chat.peer} chatId={chatId} onClose={onClose} />
  return (
    <SendSheet
      open
      to={chat.peer}
      chatId={chatId}
      onClose={onClose}
      onSent={({ amount, asset, note, tx }) => {
        done()
        void conversation.sendPayment({ amount, asset, note, tx_id: tx.id })
      }}
    />
  )
}
