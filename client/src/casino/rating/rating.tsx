/*
 * Shows the monthly rating: a card that leads to it, and the full page with prizes, countdown,
 * table and rules. `LeaderboardPage` loads the board and handles the consent to show one's name,
 * then passes both to `RatingPage`, which only draws and also works for guests without a board.
 * Prizes, least turnover and number of places come from `ratingSettings`, which prefers the
 * board's values to the lobby's and fills gaps with defaults. The countdown redraws its component
 * every second.
 */
import type { Leaderboard, LeaderboardRow } from "@contract/casino.ts"
import type { ReactNode } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { mediaUrl } from "@/core/net/mirrors.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, LoadError, Toggle } from "@/core/ui/kit.ts"
import { Facts } from "@/wallet/shared/facts.tsx"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { CategoryTabs } from "../catalog/catalog-pages.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { CasinoLink, fmtCasinoVlm, useCasino } from "../context.tsx"
import { fundOf, ratingSettings, useMonthLeft } from "./month.ts"
import css from "./rating.module.css"

/**
 * Takes the bare name: "jackpot" becomes "/casino/banners/jackpot.jpg" before `mediaUrl` turns it
 * into a full address.
 */
export const bannerPicture = (name: string) => mediaUrl(`/casino/banners/${name}.jpg`)!

export function TournamentCard() {
  // The card has no board, so the lobby's settings or the defaults hold. With the default prizes
  // of 500, 300 and 200 the fund reads 1000.
  const { prizes } = ratingSettings(useCasino().rating)
  const left = useMonthLeft()
  return (
    <article className={css.tournament}>
      <CasinoLink
        href="#/tournaments"
        className={css.art}
        style={{ backgroundImage: `url(${bannerPicture("tournaments")})` }}
      >
        Каждый месяц
      </CasinoLink>
      <CasinoLink href="#/tournaments" className={css.title}>
        <Icon name="trophy" size={24} />
        <h3>Рейтинг месяца</h3>
        <b>{fmtCasinoVlm(fundOf(prizes))}</b>
      </CasinoLink>
      <dl className={css.facts}>
        <Fact name="Участие" value="все игроки" />
        <Fact name="Закончится через" value={left} />
      </dl>
      <CasinoLink href="#/tournaments" className="btn amber sm">
        К турниру
      </CasinoLink>
    </article>
  )
}

/**
 * A name and its value, to be placed inside a `dl`.
 */
const Fact = ({ name, value }: { name: string; value: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd>{value}</dd>
  </div>
)

export const JackpotPool = ({ className }: { className?: string }) => (
  <div className={cls(css.pool, className)}>
    <small>Джекпот</small>
    <b>{fmtCasinoVlm(useCasino().jackpot)}</b>
  </div>
)

/**
 * By place, first to third. Each name is both an icon and a class in the stylesheet, so the two
 * must be changed together.
 */
const MEDALS = ["crown", "medal", "star"] as const

interface RatingProps {
  /** Null as long as it isn't there, and for guests. */
  board: Leaderboard | null
  /** Why there is none. */
  failure?: ReactNode
  /**
   * The control for showing one's name, drawn under the rules. Without it the rules stand alone.
   */
  consent?: ReactNode
}

/**
 * What the table shows depends on `user` and `board` together: a guest is asked to sign in, a
 * player without a board sees the failure or a loading line, and rows appear only when both are
 * there. A player missing from the rows gets a hint below them.
 */
export function RatingPage({ board, failure, consent }: RatingProps) {
  const { user, auth, rating, jackpot } = useCasino()
  // The board's settings go first, so the prizes and places match the rows they are shown with.
  const { prizes, min_turnover, places } = ratingSettings(rating, board)
  const left = useMonthLeft()
  const top = board?.top ?? []
  // Always as many rows as there are places. With 10 places and 4 players, rows 5 to 10 carry
  // nothing but their `place`, which `Line` draws as free. Players beyond the last place are left
  // out.
  const rows = Array.from({ length: places }, (_, at) => ({ place: at + 1, ...top[at] }))
  return (
    <>
      <CategoryTabs active="tournaments" />
      <section className={css.hero} style={{ backgroundImage: `url(${bannerPicture("tournaments")})` }}>
        <small>Каждый месяц</small>
        <h1>Рейтинг месяца</h1>
        <p>
          Все ставки с 1-го числа складываются — три игрока с самым большим оборотом получают призы {prizes.join(" / ")}{" "}
          USDT VLM.
        </p>
        <dl className={css.facts}>
          <Fact name="Призовой фонд" value={fmtCasinoVlm(fundOf(prizes))} />
          <Fact name="До конца" value={left} />
          {board && <Fact name="Свободных мест" value={Math.max(0, places - top.length)} />}
        </dl>
        {user ? (
          <CasinoLink href="#/slots" className="btn amber">
            <Icon name="play" size={18} />
            Играть
          </CasinoLink>
        ) : (
          <button
            type="button"
            className="btn amber"
            onClick={() => auth("register", "Зарегистрируйтесь, чтобы попасть в рейтинг месяца.")}
          >
            Зарегистрироваться
          </button>
        )}
      </section>
      <div className={css.columns}>
        <section>
          <SectionHead title="Таблица лидеров" icon="trophy" />
          <div className={css.box}>
            <table className={css.table}>
              <thead>
                <tr>
                  <th>#</th>
                  <th>Игрок</th>
                  <th>Оборот</th>
                  <th>Приз</th>
                </tr>
              </thead>
              {user && board && (
                <tbody>
                  {rows.map((row) => (
                    <Line key={row.place} row={row} prize={prizes[row.place - 1] ?? 0} least={min_turnover} />
                  ))}
                </tbody>
              )}
            </table>
            {!user && <p>Войдите, чтобы увидеть таблицу этого месяца.</p>}
            {user && !board && (failure ?? <p>Загружаем таблицу…</p>)}
            {user && board && !top.some(({ me }) => me) && (
              <p>Вас пока нет в таблице — каждая ставка в этом месяце добавляет оборот.</p>
            )}
          </div>
        </section>
        <div className={css.aside}>
          <section>
            <SectionHead title="Призы" icon="gift" />
            <Facts
              className={css.box}
              of={prizes.map((prize, at) => ({ label: `${at + 1} место`, value: fmtCasinoVlm(prize) }))}
            />
          </section>
          <section>
            <SectionHead title="Правила" icon="notes" />
            <div className={css.box}>
              <ul className={css.rules}>
                <li>Считается сумма всех ставок своими деньгами с 1-го числа, 00:00 по Москве, до конца месяца.</li>
                <li>Приз получает игрок с оборотом за месяц от {fmtCasinoVlm(min_turnover)}.</li>
                <li>Призы приходят на кошелёк 1-го числа следующего месяца.</li>
                <li>Игра на бонусном балансе и фриспины в рейтинг не входят.</li>
                <li>Без согласия на показ имени вы видны в таблице как «Игрок».</li>
              </ul>
              {consent}
            </div>
          </section>
        </div>
      </div>
      {jackpot >= 1 && (
        <section>
          <SectionHead title="Джекпот Vellomirk" icon="diamond" />
          <div className={css.hero} style={{ backgroundImage: `url(${bannerPicture("jackpot")})` }}>
            <JackpotPool />
            <p>Часть каждой ставки от 0,50 USDT VLM в слотах уходит в джекпот. Сорвать его может любой платный спин.</p>
          </div>
        </section>
      )}
    </>
  )
}

interface LineProps {
  row: Partial<LeaderboardRow> & { place: number }
  /**
   * 0 for a place that wins nothing, which is shown as a dash.
   */
  prize: number
  /**
   * The turnover a player needs in the month to get the prize.
   */
  least: number
}

/**
 * Draws one place of the table, taken or free. For a prize place whose player hasn't the turnover
 * yet, the last cell names the turnover needed instead of the prize: with a least of 300 it says
 * "от" and 300.
 */
function Line({ row, prize, least }: LineProps) {
  const { place, me, user, wagered, qualifies } = row
  // Only a missing turnover makes a place free. A player with a turnover of 0 still holds theirs.
  const isFree = wagered === undefined
  // Undefined from the fourth place on, where the number is drawn instead.
  const medal = MEDALS[place - 1]
  return (
    <tr className={cls(medal && css[medal], me && css.me, isFree && css.free)}>
      <td>{medal ? <Icon name={medal} size={18} /> : place}</td>
      <td>{isFree ? "Место свободно — займите его" : <span>{me ? "Вы" : user?.display_name || "Игрок"}</span>}</td>
      <td>{isFree ? "—" : fmtVlm(wagered)}</td>
      {prize > 0 && !isFree && qualifies === false ? (
        <td title={`Приз — при обороте от ${fmtCasinoVlm(least)}`}>от {fmtVlm(least)}</td>
      ) : (
        <td>{prize > 0 ? fmtVlm(prize) : "—"}</td>
      )}
    </tr>
  )
}

/**
 * The toggle keeps no state of its own. It shows `publicFeed` from the caller's summary, so after
 * a press it moves once `onChanged` has brought a new one.
 */
export function LeaderboardPage({ publicFeed, onChanged }: { publicFeed: boolean; onChanged: () => void }) {
  const { data, error, reload } = useLoad((signal) => api<Leaderboard>("/api/casino/leaderboard", { signal }), [])
  // There is no catch, so a failed request still reaches `useAction` after both reloads have been
  // started.
  const [change, busy] = useAction(async (on: boolean) => {
    try {
      await api("/api/casino/feed-consent", { method: "POST", body: { on } })
    } finally {
      // After a lost answer, too: the name may be shown by now.
      onChanged()
      // The board carries the names as well, and the caller's reload doesn't cover it.
      void reload()
    }
  })
  return (
    <RatingPage
      board={data ?? null}
      // Drawn without the board, the rating would show free places that aren't free.
      failure={error && <LoadError error={error} onRetry={reload} />}
      consent={
        <div className={css.consent}>
          <span>Показывать моё имя в ленте и рейтинге</span>
          <Toggle
            label="Показывать моё имя в ленте и рейтинге"
            checked={publicFeed}
            disabled={busy}
            onChange={(on) => void change(on)}
          />
        </div>
      }
    />
  )
}
