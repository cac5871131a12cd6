/*
 * Offers to delete the chosen messages for everyone, to hide them for this person only, or
 * neither, depending on the kind of chat and the person's rights. Both rows go through `run`,
 * which differs only in the conversation method it is given. The sheet and the selection are gone
 * before the requests end, so failures can be told only by toast.
 */
import { Row, Sheet } from "@/core/ui/kit.ts"
import { partsOf } from "../../model/message-tools.ts"
import { useOpenScreen } from "../../model/open-screen.ts"
import { countMessages, endSelection } from "../../model/selection.ts"
import { hasAdminRight } from "../../shared/chat-rights.ts"
import { type ChatMessage, hasServerId } from "../../shared/message.ts"
import css from "./selection.module.css"

interface Props {
  messages: ChatMessage[]
  onClose: () => void
}

/** Asks for whom the chosen messages go. */
export function DeleteSheet({ messages, onClose }: Props) {
  const { app, tools, toast, conversation, chat, flags } = useOpenScreen()
  const { isGroup, isChannel, isSaved } = flags()
  const myId = app.getState().user.id
  // The admin right counts only in groups and channels; elsewhere authorship alone decides.
  const leads = (isGroup || isChannel) && hasAdminRight(chat(), "delete")
  // Without that right, a single message by someone else among the chosen ones takes the option
  // away for all of them.
  const canForAll = leads || messages.every((message) => message.sender_id === myId)

  // Builds a click handler from a method that returns promises for the ids. The method is passed
  // without its object, so it must not rely on `this`.
  const run = (remove: (ids: number[]) => Promise<void>[]) => async () => {
    onClose()
    endSelection(tools)
    // An album is one chosen message but several on the server, so it is spread into its parts.
    // Those without a server id are dropped, having nothing to delete by.
    const parts = messages.flatMap(partsOf).filter(hasServerId)
    // Waits for every promise even when some reject: with 2 of 5 rejected, the toast says 2 and
    // the other three deletions stand.
    const ends = await Promise.allSettled(remove(parts.map(({ id }) => id)))
    const failed = ends.filter(({ status }) => status === "rejected").length
    if (failed > 0) toast(`Не удалось удалить: ${failed}`, "error")
  }
  return (
    <Sheet open title={`Удалить ${countMessages(messages.length)}?`} onClose={onClose}>
      <div className="list">
        {canForAll && (
          <Row
            icon="trash"
            danger
            title={isSaved ? "Удалить" : "Удалить у всех"}
            sub={isSaved ? "Сообщения пропадут из Сейфа" : "Сообщения пропадут у всех участников"}
            onClick={run(conversation.deleteMessages)}
          />
        )}
        {!isChannel && !isSaved && (
          <Row
            icon="eyeOff"
            title="Удалить у меня"
            sub="Остальные участники по-прежнему их видят"
            onClick={run(conversation.hideMessages)}
          />
        )}
      </div>
      {!canForAll && (isChannel || isSaved) && <p className={css.note}>Эти сообщения удалить нельзя</p>}
    </Sheet>
  )
}
