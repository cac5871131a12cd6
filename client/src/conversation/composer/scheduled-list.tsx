import type { ScheduledMessage } from "@contract/scheduled.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { fromServiceTime } from "@/core/net/service-clock.ts"
import { Empty, Icon, IconBtn, Sheet } from "@/core/ui/kit.ts"
import { sendTimeLabel } from "../model/send-time.ts"
import type { MessagePayload } from "../shared/message.ts"
import { stripMarkdown } from "../shared/preview-text.ts"
import css from "./scheduled-list.module.css"

type Act = (message: ScheduledMessage) => Promise<void>

interface Props {
  list: ScheduledMessage[]
  payloadOf: (message: ScheduledMessage) => MessagePayload
  onClose: () => void
  onSendNow: Act
  /** Takes a text back into the message field. Photos and files can't be changed. */
  onEdit: Act
  onCancel: Act
}

const PAYLOAD_LABELS = { image: "🖼 Фото", video: "🎬 Видео", file: "📎 Файл", voice: "🎤 Голосовое" }

function textOf(payload: MessagePayload): string {
  switch (payload.t) {
    case "text":
      return stripMarkdown(payload.text)
    case "image":
    case "video":
    case "file":
    case "voice": {
      const more = stripMarkdown(payload.text) || (payload.t === "file" && payload.name)
      return PAYLOAD_LABELS[payload.t] + (more ? ` · ${more}` : "")
    }
    default:
      return "🔒 Сообщение"
  }
}

/** What waits for its time. */
export function ScheduledList({ list, onClose, ...rest }: Props) {
  return (
    <Sheet open title="Отложенные сообщения" onClose={onClose}>
      {list.length === 0 && <Empty icon="clock" title="Отложенных сообщений нет" />}
      {list.map((message) => (
        <Item key={message.id} message={message} {...rest} />
      ))}
    </Sheet>
  )
}

interface ItemProps extends Omit<Props, "list" | "onClose"> {
  message: ScheduledMessage
}

function Item({ message, payloadOf, onSendNow, onEdit, onCancel }: ItemProps) {
  const [run, busy] = useAction((act: Act) => act(message))
  const payload = payloadOf(message)
  return (
    <div className="card" aria-busy={busy}>
      <div className={css.head}>
        <Icon name="clock" size={16} />
        <span>{sendTimeLabel(fromServiceTime(message.send_at))}</span>
        {payload.t === "text" && (
          <IconBtn
            name="edit"
            size={18}
            title="Изменить (вернуть текст в поле ввода)"
            onClick={() => void run(onEdit)}
          />
        )}
        <IconBtn name="trash" size={18} danger title="Отменить отправку" onClick={() => void run(onCancel)} />
      </div>
      <p className={css.text}>{textOf(payload)}</p>
      {message.failed && <div className="error">Не отправлено: {message.failed}</div>}
      <button type="button" className="btn ghost sm" disabled={busy} onClick={() => void run(onSendNow)}>
        Отправить сейчас
      </button>
    </div>
  )
}
