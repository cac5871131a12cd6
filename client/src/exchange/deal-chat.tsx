/*
 * Draws the conversation of one P2P deal and decides whether more can be written to it. The
 * messages belong to the parent: they come in as a prop, Message turns each into a system line or
 * a bubble, and a sent one goes back up through onSent. The order decides whether a field or a
 * closing note stands below the list, and together with the messages it decides whether a
 * moderator is offered.
 */
import type { OrderMessageReply, P2PMessage, P2POrder, P2PRole } from "@contract/p2p.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { Icon } from "@/core/ui/kit.ts"
import { TalkField, type TalkFieldProps, TalkList, TalkMessage } from "@/services/shared/talk.tsx"
import css from "./deal-chat.module.css"
import { isClosedOrder, needsModerator, senderName } from "./order-texts.ts"
import { orderTimeMs } from "./shared/p2p-marks.ts"

export interface DealChatProps {
  order: P2POrder
  role: P2PRole
  /** Oldest first. */
  messages: P2PMessage[]
  onSent: (message: P2PMessage) => void
  /**
   * Asked for each drawn message, with or without a file, so it should stay a cheap function
   * without side effects.
   */
  filePath: (messageId: number) => string
  sendPath: string
  /** Without it nobody is offered a moderator. */
  onInvite?: () => void
}

/**
 * A Record over P2PRole, so a role added to the contract doesn't compile until it has its own
 * button text.
 */
const ATTACH: Record<P2PRole, TalkFieldProps<never>["attach"]> = {
  operator: { label: "Выписка", title: "Приложить выписку" },
  customer: { label: "Чек", title: "Приложить чек перевода" },
  moderator: { label: "Файл", title: "Приложить файл" },
}

/**
 * The order's chat permission is needed in both cases. A closed order also needs an appeal
 * deadline strictly later than the order's own now, so the device's clock plays no part: with both
 * at 12:00 the field is already gone.
 */
const canWrite = (order: P2POrder) =>
  Boolean(order.can.chat) && (!isClosedOrder(order) || orderTimeMs(order.appeal_until) > orderTimeMs(order.now))

/** The chat of one deal: what a moderator reads when the two don't agree. */
export function DealChat({ order, role, messages, onSent, filePath, sendPath, onInvite }: DealChatProps) {
  return (
    <section className={`card ${css.chat}`} aria-label="Переписка по сделке">
      <TalkList
        messages={messages}
        isOwn={({ sender }) => sender === role}
        draw={(message, own) => <Message key={message.id} message={message} own={own} path={filePath(message.id)} />}
      >
        {onInvite && needsModerator(order, messages) && (
          <div className={css.invite}>
            <p>Не получается договориться сами? Пригласите модератора — он прочитает всю переписку и поможет решить.</p>
            <button type="button" className="btn outline sm" onClick={onInvite}>
              <Icon name="shield" size={16} />
              Пригласить модератора
            </button>
          </div>
        )}
      </TalkList>
      {canWrite(order) ? (
        <TalkField<OrderMessageReply>
          key={order.id}
          name={`p2p_${order.id}`}
          path={sendPath}
          placeholder="Сообщение"
          attach={ATTACH[role]}
          withFile={role === "customer" ? { receipt: "1" } : undefined}
          onSent={({ message }) => onSent(message)}
        />
      ) : (
        <p className={css.note}>Сделка закрыта. Переписка сохранена — её можно открыть здесь в любой момент.</p>
      )}
      <p className={css.note}>
        Переписка по сделке видна модератору, если откроется спор. Договорённости в личных сообщениях не защищены.
      </p>
    </section>
  )
}

interface MessageProps {
  message: P2PMessage
  own: boolean
  path: string
}

function Message({ message, own, path }: MessageProps) {
  const { sender, text, file, kind, created_at } = message
  const time = formatListTime(created_at)
  // System lines leave before the bubble is built, so their file and kind are not drawn.
  if (sender === "system") {
    return (
      <p className={css.system}>
        {text} <time>{time}</time>
      </p>
    )
  }
  return (
    <TalkMessage
      own={own}
      text={text}
      file={file}
      path={path}
      time={time}
      author={own ? undefined : senderName(sender)}
      isJudge={sender === "moderator"}
      note={kind && (kind === "receipt" ? "чек" : "выписка")}
    />
  )
}
