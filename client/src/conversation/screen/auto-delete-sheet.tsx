/*
 * Lets the reader choose after what time new messages of a chat disappear. A tap on a row sends
 * the choice to the server, confirms it with a toast and closes the sheet; the chosen value isn't
 * kept here but read from `chat`.
 */
import type { Chat } from "@contract/chat.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { Icon, Row, Sheet, useToast } from "@/core/ui/kit.ts"
import css from "./auto-delete-sheet.module.css"

/**
 * `short` completes the toast, as in "Автоудаление: неделя". Only the option of 0 seconds goes
 * without it, and that absence picks the "switched off" wording.
 */
const TTL_OPTIONS: { seconds: number; label: string; short?: string }[] = [
  { seconds: 0, label: "Выключено" },
  { seconds: 86_400, label: "Через сутки", short: "сутки" },
  { seconds: 604_800, label: "Через неделю", short: "неделя" },
  { seconds: 2_592_000, label: "Через месяц", short: "месяц" },
]

export function AutoDeleteSheet({ chat, onClose }: { chat: Chat; onClose: () => void }) {
  const toast = useToast()
  // A chat without a set time counts as 0, so "Выключено" gets the check mark.
  const current = chat.ttl_sec ?? 0
  const [choose, busy] = useAction(async ({ seconds, short }: (typeof TTL_OPTIONS)[number]) => {
    // Tapping the current option just closes the sheet. If the request fails, the toast and the
    // closing are both skipped, and the sheet stays open for another try.
    if (seconds !== current) {
      await api(`/api/chats/${chat.id}/ttl`, { method: "PATCH", body: { ttl: seconds } })
      toast(short ? `Автоудаление: ${short}` : "Автоудаление выключено", "success")
    }
    onClose()
  })
  return (
    <Sheet open title="Автоудаление сообщений" onClose={onClose}>
      <p className={css.note}>
        Новые сообщения в этом чате исчезнут у всех участников через выбранное время — и с сервера, и с устройств. Уже
        отправленные останутся как есть.
      </p>
      <div className="list" aria-busy={busy}>
        {TTL_OPTIONS.map((option) => (
          <Row
            key={option.seconds}
            icon={option.seconds ? "timer" : "close"}
            title={option.label}
            right={option.seconds === current ? <Icon name="check" size={20} className={css.check} /> : undefined}
            aria-pressed={option.seconds === current}
            onClick={() => void choose(option)}
          />
        ))}
      </div>
      <p className={css.note}>
        Собеседник может успеть сделать снимок экрана или переслать сообщение — это не запретить ни в одном мессенджере.
      </p>
    </Sheet>
  )
}
