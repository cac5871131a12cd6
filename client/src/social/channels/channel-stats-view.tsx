/*
 * Loads a channel's statistics and shows them as figures, two day charts, advertising income and
 * the latest posts. Until there is data, a waiting state with a retry takes the place of the whole
 * view. The same loaded object feeds both the page and the plain text for sharing, so the two
 * agree on the numbers they have in common. Sharing tries the device's own dialog first and falls
 * back to the clipboard.
 */
import type { ChannelStats } from "@contract/channels.ts"
import type { Chat } from "@contract/chat.ts"
import { SITE_ORIGIN } from "@/core/base/config.ts"
import { formatMoment } from "@/core/base/dates.ts"
import { fmtInt } from "@/core/base/format.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { canShare, shareText } from "@/core/native/share.ts"
import { api } from "@/core/net/api.ts"
import { copyAndTell } from "@/core/ui/copy-and-tell.ts"
import { Row, useToast, Waiting } from "@/core/ui/kit.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./channels.module.css"
import { DayBars } from "./day-bars.tsx"

/**
 * Builds the shared message as plain lines, without markup. The "@" part is left out when the
 * channel has no username.
 */
function statsText({ name, username }: Chat, stats: ChannelStats): string {
  // The last line resolves share_url against the site's origin: a path such as "/c/news" becomes a
  // full link that works outside the app, and an address that is already absolute stays as it is.
  return [
    `Канал «${name}»${username ? ` (@${username})` : ""}`,
    `Подписчиков: ${fmtInt(stats.subscribers)}`,
    `Охват за 7 дней: ${fmtInt(stats.reach_7d)} · за 30 дней: ${fmtInt(stats.reach_30d)}`,
    `Средние просмотры поста: ${fmtInt(stats.avg_views)} (ER ${stats.err}%)`,
    `Постов: ${fmtInt(stats.posts)} · всего просмотров: ${fmtInt(stats.total_views)}`,
    new URL(stats.share_url, SITE_ORIGIN).href,
  ].join("\n")
}

export function ChannelStatsView({ chat }: { chat: Chat }) {
  const toast = useToast()
  // The channel id is the dependency, so another channel triggers a new load. The signal is handed
  // to the request so that an outdated one can be aborted.
  const {
    data: stats,
    error,
    reload,
  } = useLoad((signal) => api<ChannelStats>(`/api/channels/${chat.id}/stats`, { signal }), [chat.id])
  // Covers both loading and failure, told apart by error. Everything below relies on this return
  // and reads stats without a null check.
  if (!stats) return <Waiting error={error} onRetry={reload} />

  const share = async () => {
    const text = statsText(chat, stats)
    // Only the result "shared" ends here. If sharing is unavailable or gives any other result, the
    // text is copied instead, so the press still leads to something.
    if (canShare() && (await shareText({ title: `Статистика «${chat.name}»`, text })) === "shared") return
    await copyAndTell(toast, text, "Статистика скопирована")
  }
  // The labels double as React keys in the grid, so no two entries may carry the same one.
  const figures: [value: string, label: string][] = [
    [fmtInt(stats.subscribers), "подписчиков"],
    [fmtInt(stats.online), "сейчас онлайн"],
    [fmtInt(stats.avg_views), "просмотров на пост"],
    [`${stats.err}%`, "ER (охват / подписчики)"],
    [fmtInt(stats.reach_7d), "охват за 7 дней"],
    [fmtInt(stats.reach_30d), "охват за 30 дней"],
    [fmtInt(stats.posts), "постов"],
    [fmtInt(stats.total_views), "всего просмотров"],
  ]
  // Both parts may be absent from the reply. Without recent posts their section is not drawn;
  // without ads the card stays and its sums fall back to 0. The default for recent replaces
  // undefined, not null.
  const { ads, recent = [] } = stats
  return (
    <>
      <div className={css.figures}>
        {figures.map(([value, label]) => (
          <div key={label}>
            <b>{value}</b>
            <span>{label}</span>
          </div>
        ))}
      </div>
      <div className="card">
        <b>Просмотры по дням · 14 дней</b>
        <DayBars points={stats.views_by_day} />
      </div>
      <div className="card">
        <b>Новые подписчики · 14 дней</b>
        <DayBars points={stats.growth} />
      </div>
      <div className="card">
        <b>🪙 Доход от рекламы</b>
        <div className={css.sums}>
          <div>
            Оплаченных показов <b>{fmtInt(ads?.views)}</b>
          </div>
          <div>
            Заработано всего <b>{fmtCoin(ads?.earned ?? 0)}</b>
          </div>
          <div>
            За 30 дней <b>{fmtCoin(ads?.earned_30d ?? 0)}</b>
          </div>
        </div>
        <p>
          Вы получаете {ads?.owner_share_pct ?? 0}% от каждого оплаченного показа. Начисляется мгновенно на баланс
          кошелька.
        </p>
      </div>
      {recent.length > 0 && (
        <>
          <h2 className="section-h">Последние посты</h2>
          <div className="list">
            {recent.slice(0, 10).map(({ id, preview, created_at, views }) => (
              <Row
                key={id}
                icon="eye"
                title={preview || "📎 Медиа"}
                sub={formatMoment(created_at)}
                right={fmtInt(views)}
              />
            ))}
          </div>
        </>
      )}
      <div className={css.controls}>
        <button type="button" className="btn primary block" onClick={() => void share()}>
          Поделиться статистикой с рекламодателем
        </button>
      </div>
    </>
  )
}
