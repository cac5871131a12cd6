/*
 * Pages through a group's log of changes, the later pages being added on request. What stands
 * below the entries depends on the state: waiting comes first, then an error, then the note that
 * nothing has happened, then the button for more. Entries already loaded stay in place above an
 * error, and its retry asks for the next page when there is one, or else loads anew.
 */
import type { Chat, GroupLogReply } from "@contract/chat.ts"
import { formatMoment } from "@/core/base/dates.ts"
import { usePages } from "@/core/hooks/use-pages.ts"
import { api } from "@/core/net/api.ts"
import { Avatar, Empty, LoadError, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import css from "./info.module.css"

/** Who has changed what in a group. */
export function ActionLogSheet({ chat: { id }, onClose }: { chat: Chat; onClose: () => void }) {
  const { items, error, loading, hasMore, more, reload } = usePages(async (before) => {
    // The first page is asked for with null and has no `before`; the later ones name the entry to
    // go on from.
    const page = await api<GroupLogReply>(`/api/groups/${id}/log${before === null ? "" : `?before=${before}`}`)
    // The last entry's id is the next cursor: a page ending with entry 41 leads to `?before=41`.
    // An empty page has no id to go on from, so it gives null even if `more` is set.
    return { items: page.entries, next: page.more ? (page.entries.at(-1)?.id ?? null) : null }
  }, id)
  return (
    <Sheet open tall title="Журнал действий" onClose={onClose}>
      <p className="hint">
        Что делали администраторы за 30 дней: кого удалили, чьё сообщение, что поменяли. Текста сообщений здесь нет — он
        зашифрован.
      </p>
      {items.length > 0 && (
        <div className="list">
          {items.map(({ id: entryId, actor, text, created_at }) => (
            <Row
              key={entryId}
              left={<Avatar user={actor ?? { display_name: "?" }} size={28} />}
              title={
                <>
                  <b>{actor?.display_name ?? "Участник"}</b> {text}
                </>
              }
              sub={formatMoment(created_at)}
            />
          ))}
        </div>
      )}
      {loading ? (
        <Waiting />
      ) : error ? (
        <LoadError error={error} onRetry={hasMore ? more : reload} />
      ) : items.length === 0 ? (
        <Empty icon="list" title="Пока ничего не было" />
      ) : (
        hasMore && (
          <button type="button" className={`btn ghost block ${css.more}`} onClick={() => void more()}>
            Показать раньше
          </button>
        )
      )}
    </Sheet>
  )
}
