import type { CallHistoryEntry, CallsReply } from "@contract/calls.ts"
import { formatListTime } from "@/core/base/dates.ts"
import { formatDuration } from "@/core/base/format.ts"
import { raise } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar, Empty, IconBtn, Row, Screen, Waiting } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import css from "./calls-tab.module.css"

const POLL_MS = 20_000

const LABELS_IN: Record<string, string> = { missed: "Пропущенный", declined: "Отклонён" }
const LABELS_OUT: Record<string, string> = { missed: "Нет ответа", declined: "Отклонён" }

const fmtCallDuration = (seconds: number): string => (seconds > 0 ? formatDuration(seconds) : "")

const FIRST_LETTER = /^./
/** "18:05", "Пт", "03.09" */
const fmtCallTime = (at: string): string =>
  formatListTime(at.includes("T") || !/Z|\+/i.test(at) ? at : at.replace(" ", "T")).replace(FIRST_LETTER, (letter) =>
    letter.toUpperCase(),
  )

export function CallsTab() {
  const lastCall = useApp(({ chats }) =>
    Math.max(0, ...chats.map(({ last_message }) => (last_message?.meta?.call ? last_message.id : 0))),
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each call that is over leaves a line in its chat
  const { data, error, reload } = useLoad(
    async (signal) => (await api<CallsReply>("/api/calls", { signal })).calls,
    [lastCall],
    { every: POLL_MS },
  )
  return (
    <Screen title="Звонки" className="static" bodyClass="pad nav">
      {!data && <Waiting error={error} onRetry={reload} />}
      {data?.length === 0 && (
        <Empty
          icon="phone"
          title="Звонков пока нет"
          text="Здесь появятся ваши аудио- и видеозвонки. Позвонить можно из чата или карточки контакта."
        />
      )}
      {data && data.length > 0 && (
        <div className="list">
          {data.map((entry) => (
            <Entry key={entry.id} entry={entry} />
          ))}
        </div>
      )}
    </Screen>
  )
}

function Entry({ entry }: { entry: CallHistoryEntry }) {
  const { peer, outgoing, status, duration, call_type, at, chat_id } = entry
  const isMissed = !outgoing && (status === "missed" || status === "declined")
  const label = outgoing ? (LABELS_OUT[status] ?? "Исходящий") : (LABELS_IN[status] ?? "Входящий")
  const video = call_type === "video"
  const parts = [label, fmtCallDuration(duration), video && "видео"].filter(Boolean)
  return (
    <Row
      left={<Avatar user={peer} size={46} />}
      title={<span className={cls(css.name, isMissed && css.missed)}>{shownName(peer)}</span>}
      sub={
        <>
          <span className={cls(css.arrow, isMissed && css.missed)}>{outgoing ? "↗" : "↙"}</span> {parts.join(" · ")}
        </>
      }
      right={
        <span className={css.end}>
          <time>{fmtCallTime(at)}</time>
          <IconBtn
            name={video ? "video" : "phone"}
            title={video ? "Видеозвонок" : "Позвонить"}
            onClick={(event) => {
              event.stopPropagation()
              raise("vm:call-user", { user: peer, type: call_type })
            }}
          />
        </span>
      }
      onClick={() => raise("vm:open-chat", chat_id)}
    />
  )
}
