/*
 * Opens the sheet for a poll, a location or a contact and sends what is made in it. Contacts and
 * locations go through `send`, which adds the reply and clears it afterwards; a poll has its own
 * call and carries the access chosen for a channel post instead of a reply. A live location goes
 * on after its card is sent: its updates start once the server has given the message an id and an
 * end time.
 */
import { startLiveLocation } from "@/core/chats/live-location.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { useChatFlags, useOpenScreen } from "../model/open-screen.ts"
import { type ContactPayload, hasServerId } from "../shared/message.ts"
import { ContactPicker } from "./contact-picker.tsx"
import { LocationSheet } from "./location-sheet.tsx"
import { PollComposer } from "./poll-composer.tsx"

export type CardSheet = "poll" | "location" | "contact"

/** What is sent as a card is made in a sheet of its own. */
export function CardSheets({ sheet, onClose }: { sheet: CardSheet; onClose: () => void }) {
  const { conversation, composer, list } = useOpenScreen()
  const { isChannel, isSaved } = useChatFlags()
  const once = useOneEffect()

  /** The wire fields of a card; the reply strip goes once it is sent. */
  const send = async (payload: Parameters<typeof conversation.sendCard>[0], fields = {}) => {
    // Read before the wait, so the card answers the message that was chosen when it was sent.
    const { replyToId } = composer.replyOptions()
    list.followBottom()
    const sent = await conversation.sendCard(payload, { ...fields, reply_to_id: replyToId })
    // Another message may have been picked while the card was on its way, and that newer reply
    // must stay. If the send fails, this line isn't reached and the strip remains.
    if (replyToId && composer.getState().replyTarget?.id === replyToId) composer.cancelReplyOrEdit()
    return sent
  }
  const [sendContact] = useAction((contact: ContactPayload) => send(contact))

  // The result isn't awaited here: `sendContact` comes from `useAction`, while the location sheet
  // gets a promise to wait for.
  if (sheet === "contact") return <ContactPicker onSend={(contact) => void sendContact(contact)} onClose={onClose} />
  if (sheet === "location") {
    return (
      <LocationSheet
        onClose={onClose}
        onSend={async (place) => void (await send(place))}
        onSendLive={
          isSaved
            ? undefined
            : async (position, minutes) => {
                const sent = await once(minutes, (sendId) =>
                  send({ t: "live", ...position }, { live: { minutes }, sendId }),
                )
                const until = sent?.meta.live?.until
                // Without an end time or a server id there is nothing that later positions could
                // be tied to, so the updates don't start.
                if (until && hasServerId(sent)) startLiveLocation(sent.chat_id, sent.id, until)
              }
        }
      />
    )
  }
  return (
    <PollComposer
      isChannel={isChannel}
      onClose={onClose}
      onSend={async (poll) => {
        // Taken before the send, as a change in the picker during the wait must not alter this
        // poll.
        const access = composer.takePostAccess()
        list.followBottom()
        try {
          await once(poll, (sendId) => conversation.sendPoll({ ...poll, access, sendId }))
        } catch (error) {
          // The price is put back: the next try must not go out free.
          composer.setState({ access })
          // Passed on, so that the poll's sheet learns of the failure instead of taking the poll
          // for sent.
          throw error
        }
      }}
    />
  )
}
