/*
 * Turns the casino's bonus state into cards and lays out the bonus page around them. Data goes one
 * way: `bonusCardsOf` flattens the state into plain card data, `Cards` ties the play and cancel
 * handlers to it, and `BonusCard` draws the result without knowing what kind of bonus it shows.
 * `BonusesPage` puts these cards above the rules, the offers and the history of closed bonuses.
 * Nothing here stores the state: it comes in as `b`, and a finished cancel is reported through
 * `onChanged`, so the owner has to pass in a new state before the cards change.
 */
import type { CasinoBonusState, ClosedBonus } from "@contract/casino.ts"
import type { ReactNode } from "react"
import { parseServerTime, serverMs } from "@/core/base/dates.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon } from "@/core/ui/kit.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { fmtCasinoVlm, useCasino } from "../context.tsx"
import type { ChooseSlot, PlayMode } from "../play-rules.ts"
import { statusOf, wholePercent } from "../status/levels.ts"
import { Bar } from "../status/status.tsx"
import css from "./bonus.module.css"
import { useCancelBonus } from "./use-cancel-bonus.ts"

const HOUR = 3_600_000

/**
 * Works out the text against the device clock at the moment of rendering. No timer runs here, so
 * the text stands until the next render. Each unit is rounded down: 5 h 59 min reads as 5 hours.
 */
export function fmtTimeLeft(at: string): string {
  const left = serverMs(at) - Date.now()
  // Written as a negation so that NaN lands here too; `left <= 0` would let it through to the
  // hours and print it.
  if (!(left > 0)) return "Срок истёк"
  const hours = Math.floor(left / HOUR)
  // Days start at 48 hours, so the smallest number of days shown is 2: 71 hours give 2 days, 47
  // hours stay hours.
  if (hours >= 48) return `Осталось ${Math.floor(hours / 24)} дн.`
  // The last 59 seconds would round down to 0 minutes, so 1 is the least that is shown while time
  // is left.
  return hours >= 1 ? `Осталось ${hours} ч` : `Осталось ${Math.max(1, Math.floor(left / 60_000))} мин`
}

/** "05.03.2027, 18:05" */
export const fmtDateTime = (at: string | null | undefined) =>
  parseServerTime(at)?.toLocaleString("ru-RU", {
    day: "2-digit",
    month: "2-digit",
    year: "numeric",
    hour: "2-digit",
    minute: "2-digit",
  }) ?? "—"

/**
 * Everything a card shows, already formatted except for `share` and `expires`. An optional part
 * that is left out takes its piece of the card with it, and without both handlers the row of
 * buttons goes too.
 */
export interface BonusCardProps {
  kicker: string
  title: string
  /** 0 to 1. */
  share?: number
  /**
   * The name is also the React key of its row, so names must not repeat within one card.
   */
  rows: [name: string, value: string][]
  note?: string
  expires?: string
  onPlay?: () => void
  onCancel?: () => void
}

/**
 * `share` is compared with undefined, not tested for truth: 0 still draws an empty bar with 0%.
 * The percentage is held at 100 when more was staked than needed, so a share of 1.2 reads as 100%.
 */
export function BonusCard({ kicker, title, share, rows, note, expires, onPlay, onCancel }: BonusCardProps) {
  return (
    <article className={css.card}>
      <small>{kicker}</small>
      <h3>{title}</h3>
      {share !== undefined && (
        <div className={css.share}>
          <Bar share={share} />
          <b>{wholePercent(Math.min(1, share))}%</b>
        </div>
      )}
      <dl>
        {rows.map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {note && <p>{note}</p>}
      {expires && (
        <p className={css.left}>
          <Icon name="clock" size={14} /> {fmtTimeLeft(expires)}
        </p>
      )}
      {(onPlay || onCancel) && (
        <div className={css.buttons}>
          {onPlay && (
            <button type="button" className="btn amber sm" onClick={onPlay}>
              <Icon name="play" size={16} /> Играть
            </button>
          )}
          {onCancel && (
            <button type="button" className="btn ghost sm" onClick={onCancel}>
              Отказаться
            </button>
          )}
        </div>
      )}
    </article>
  )
}

/**
 * A null `b` draws nothing. `onChanged` is passed on to the cancel hook, which calls it after a
 * cancel went through.
 */
interface CardsProps {
  b: CasinoBonusState | null
  onChooseSlot: ChooseSlot
  onChanged: () => void
  title?: string
}

/**
 * Card data without handlers, so that the list can be built by a plain function outside React.
 * `id` is what a cancel sends, `plays` is the mode handed to `onChooseSlot` (without it the card
 * gets no play button), and `lost` is the sentence that opens the cancel question.
 */
type Card = Omit<BonusCardProps, "onPlay" | "onCancel"> & { id: number; plays?: PlayMode; lost: string }

/** The cards of all bonuses that still run or wait. */
export function bonusCardsOf({ bonus, aside, queued = [], terms, welcome }: CasinoBonusState): Card[] {
  // The order of the pushes is the order on the screen: the current bonus, then the waiting
  // winnings, then the queue.
  const cards: Card[] = []
  // A welcome bonus measures its progress in spins, the others in money staked, hence two separate
  // branches.
  if (bonus?.source === "welcome") {
    const { spins_total, spins_left, win_cap, cap } = bonus
    // With 20 spins in total and 15 left, 5 are played: the row says 5 of 20 and the share is
    // 0.25. A total of 0 is divided as 1, which gives a share of 0 and not NaN.
    const played = spins_total - spins_left
    cards.push({
      id: bonus.id,
      kicker: "Фриспины",
      title: bonus.title,
      expires: bonus.expires_at,
      plays: "bonus",
      share: played / Math.max(1, spins_total),
      rows: [
        ["Сыграно", `${played} из ${spins_total}`],
        ["Ставка спина", fmtCasinoVlm(bonus.spin_value)],
        ["Выигрыш копится", fmtCasinoVlm(bonus.balance)],
        ["Макс. выигрыш", fmtCasinoVlm(win_cap)],
        ["Отыгрыш выигрыша", `×${welcome?.wager_x} своими деньгами в слотах`],
      ],
      note: `Выигрыш копится до ${fmtCasinoVlm(win_cap)}. После последнего спина он ждёт в бонусах: поставьте своими деньгами ×${welcome?.wager_x} от него — и до ${fmtCasinoVlm(cap)} придут на баланс.`,
      lost: "Неигранные фриспины и их выигрыш сгорят.",
    })
  } else if (bonus) {
    const { spins_left, wagered, wager_need, cash } = bonus
    // The multiplier is worked back from the amounts: a need of 300 on a bonus of 10 gives ×30. A
    // `cash` of 0 is replaced by 1, so the division has no zero below it.
    const times = Math.round(wager_need / Math.max(0.01, cash || 1))
    // A play button appears only while the status is active; a bonus that is ready just waits for
    // its transfer. The bar is left out when nothing has to be wagered, and the row of free spins
    // when none are left.
    cards.push({
      id: bonus.id,
      title: bonus.title,
      expires: bonus.expires_at,
      plays: bonus.status === "active" ? "bonus" : undefined,
      kicker: spins_left > 0 ? "Фриспины" : `Отыгрыш ×${times || ""}`,
      share: wager_need > 0 ? wagered / wager_need : undefined,
      rows: [
        ["Бонусные", fmtCasinoVlm(bonus.balance)],
        ...(spins_left > 0
          ? [["Фриспины", `${spins_left} по ${fmtCasinoVlm(bonus.spin_value)}`] as [string, string]]
          : []),
        ["Отыграно", `${fmtVlm(wagered)} из ${fmtCasinoVlm(wager_need)}`],
        ["Ставка на бонус", `до ${fmtCasinoVlm(terms?.max_bet || 1)}`],
        ["На основной баланс", `до ${fmtCasinoVlm(bonus.cap)}`],
      ],
      note:
        bonus.status === "ready"
          ? "Отыгрыш выполнен — перевод на основной баланс придёт автоматически."
          : "Бонус лежит на отдельном бонусном балансе: ваши деньги на основном балансе он не трогает. Играйте в слоты, выбрав вверху «Бонус».",
      lost: "Бонусный баланс пропадёт.",
    })
  }
  // Checked apart from `bonus`, not as an else: winnings can wait here while another bonus runs,
  // and then both cards show.
  if (aside) {
    // With `won` 80, `cap` 50, `done` 40 and `need` 100, the card promises 50, fills the bar to
    // 0.4 and leaves 60 to stake. Stakes beyond the need leave 0, not a negative amount.
    const { won, cap, done, need } = aside
    // Plays in real mode, because stakes from the bonus balance don't count towards these
    // winnings.
    cards.push({
      id: aside.id,
      title: aside.title,
      expires: aside.expires_at,
      plays: "real",
      kicker: `Выигрыш фриспинов · ×${aside.wager_x}`,
      share: need > 0 ? done / need : 0,
      rows: [
        ["Придёт на баланс", fmtCasinoVlm(Math.min(won, cap))],
        ["Поставлено своими", `${fmtVlm(done)} из ${fmtCasinoVlm(need)}`],
        ["Осталось поставить", fmtCasinoVlm(Math.max(0, need - done))],
        ["Вклад игр", "слоты 100% · столы и риск-игра 0%"],
      ],
      note: `Деньги не на балансе: они придут туда реальными, когда ставки своими деньгами в слотах наберут ${fmtCasinoVlm(need)}.`,
      lost: "Выигрыш с фриспинов пропадёт.",
    })
  }
  // A queued bonus has no `plays`, `share` or `expires`, so its card has no play button, bar or
  // time left, and can only be given up.
  for (const { id, title, cash, wager_need } of queued) {
    cards.push({
      id,
      title,
      kicker: "В очереди",
      lost: "Бонус в очереди не начнётся.",
      rows: [
        ["Бонус", fmtCasinoVlm(cash)],
        ["Отыгрыш", fmtCasinoVlm(wager_need)],
        ["Начнётся", "после текущего бонуса"],
      ],
    })
  }
  return cards
}

/**
 * The null check sits outside `Cards` because hooks can't be called conditionally, and the cancel
 * hook there needs a real state.
 */
export const ActiveBonusCards = ({ b, ...rest }: CardsProps) => b && <Cards b={b} {...rest} />

function Cards({ b, onChooseSlot, onChanged, title = "Активные бонусы" }: CardsProps & { b: CasinoBonusState }) {
  // One hook serves all the cards. It also watches `b`, and tells the person that the bonus is
  // closed once the refused id is no longer in it.
  const cancelBonus = useCancelBonus(b, onChanged)
  const cards = bonusCardsOf(b)
  return (
    <section>
      <SectionHead title={title} icon="gift" count={cards.length || undefined} />
      {cards.length === 0 && (
        <p className={css.none}>
          Активных бонусов нет. Заберите фриспины, введите промокод или пополните счёт с бонусом.
        </p>
      )}
      <div className={css.cards}>
        {cards.map(({ id, plays, lost, ...card }) => (
          <BonusCard
            key={id}
            {...card}
            onPlay={plays && (() => onChooseSlot(plays))}
            onCancel={() => void cancelBonus(id, lost)}
          />
        ))}
      </div>
    </section>
  )
}

/**
 * Kept apart from the table because it is also the fallback for a status the table doesn't list.
 */
const DONE = { label: "Завершён", tone: "green" }
/**
 * `undefined` in the value type makes the compiler insist on a fallback at the lookup, since any
 * string can come in as a status.
 */
const BONUS_HISTORY_STATUS: Record<string, { label: string; tone: string } | undefined> = {
  done: DONE,
  lost: { label: "Не отыгран", tone: "red" },
  cancelled: { label: "Отменён", tone: "" },
  expired: { label: "Истёк", tone: "red" },
  refused: { label: "Не переведён", tone: "red" },
}

/**
 * Spins take precedence over money: 20 spins show as "20 FS", while 0 or no spins show `cash`. The
 * part moved to the balance is added only when it is above 0.
 */
function Closed({ title, spins, cash, converted = 0, closed_at, status }: ClosedBonus) {
  const { label, tone } = BONUS_HISTORY_STATUS[status] ?? DONE
  return (
    <li>
      <div>
        <b>{title}</b>
        <small>
          {spins ? `${spins} FS` : fmtCasinoVlm(cash)}
          {converted > 0 && ` · на баланс ${fmtCasinoVlm(converted)}`} · {fmtDateTime(closed_at)}
        </small>
      </div>
      <span className={cls("chip", tone)}>{label}</span>
    </li>
  )
}

/**
 * `offers` and `depositToggle` come ready-made from the caller; the page just decides where they
 * stand, and shows the toggle only inside the deposit offer.
 */
interface PageProps extends Omit<CardsProps, "title"> {
  onCashier: () => void
  offers: ReactNode
  depositToggle: ReactNode
}

export function BonusesPage({ b, onChooseSlot, onChanged, onCashier, offers, depositToggle }: PageProps) {
  const { turnover } = useCasino()
  // The cashback card depends on the turnover alone, so it shows even when `b` is null.
  const { current: level } = statusOf(turnover)
  // The empty object lets a null state be taken apart like any other: the deposit offer drops out,
  // the history counts as empty and the rest of the page still renders.
  const { deposit, history = [], terms } = b ?? {}
  return (
    <>
      <ActiveBonusCards b={b} onChooseSlot={onChooseSlot} onChanged={onChanged} />
      <ul className={css.rules}>
        <li>
          <b>Бонус к пополнению и бонус колеса</b> лежат на отдельном бонусном балансе: ставки с него — только в слотах,
          до {fmtCasinoVlm(terms?.max_bet || 1)}, без покупки бонусов. Ваши деньги на основном балансе бонус не трогает
          — их можно выводить в любой момент; только бонус к пополнению сгорает, если до отыгрыша вывести, перевести или
          продать USDT VLM.
        </li>
        <li>
          <b>Выигрыш фриспинов за регистрацию</b> ждёт в бонусах и приходит на баланс реальными деньгами, когда ставки
          своими деньгами в слотах наберут нужный отыгрыш.
        </li>
        <li>
          Одновременно на бонусном балансе играет один бонус, следующий ждёт в очереди. От любого бонуса можно
          отказаться.
        </li>
      </ul>
      <section>
        <SectionHead title="Доступные бонусы" icon="sparkles" />
        <div className={css.offers}>
          {offers}
          <div className={css.cards}>
            {deposit?.on && !deposit.used && (
              <article className={css.card}>
                <small>Бонус к пополнению</small>
                <h3>+{deposit.pct}% к депозиту</h3>
                <p>
                  Пополните от {fmtCasinoVlm(deposit.min)} с галочкой в кассе — добавим ещё {deposit.pct}% бонусом, до{" "}
                  {fmtCasinoVlm(deposit.max)}. Отыгрыш ×{deposit.wager_x} за {deposit.days} дн.; вывод или перевод до
                  отыгрыша сжигает бонус. Можно пополнить и без бонуса.
                </p>
                {depositToggle}
                <button type="button" className="btn amber" onClick={onCashier}>
                  Пополнить с бонусом
                </button>
              </article>
            )}
            <article className={css.card} style={toneStyle(level.color)}>
              <small>Кешбэк от казино</small>
              <h3>
                {level.cashback}% за статус «{level.name}»
              </h3>
              <p>Еженедельный кешбэк по статусу скоро заработает — о запуске сообщим в казино.</p>
              <button type="button" className="btn" disabled>
                Скоро
              </button>
            </article>
          </div>
        </div>
      </section>
      <section>
        <SectionHead title="История бонусов" icon="history" count={history.length || undefined} />
        {history.length === 0 && <p className={css.none}>Завершённые бонусы появятся здесь.</p>}
        <ul className={css.history}>
          {history.map((bonus) => (
            <Closed key={bonus.id} {...bonus} />
          ))}
        </ul>
      </section>
    </>
  )
}
