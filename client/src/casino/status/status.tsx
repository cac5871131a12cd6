/*
 * Shows the monthly status: an emblem and a progress bar as building blocks, the player's own
 * card, a strip of all levels and the page that joins them. Names, thresholds, colours and
 * cashback come from STATUS_LEVELS, and the progress is worked out from the turnover in the
 * casino's context on each render. Nothing is stored here. Guests have no progress, so the card
 * and the strip each have a form for them.
 */
import { mediaUrl } from "@/core/net/mirrors.ts"
import { cls } from "@/core/ui/cls.ts"
import { Icon, type IconName } from "@/core/ui/icon.tsx"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { CasinoLink, fmtCasinoVlm, useCasino } from "../context.tsx"
import { levelShare, STATUS_LEVELS, type StatusLevel, statusOf, TOP_LEVEL } from "./levels.ts"
import css from "./status.module.css"

/**
 * `size` is also the name of a class in the style sheet, so a new size needs a class there.
 */
interface EmblemProps {
  level: StatusLevel
  size?: "sm" | "md" | "lg"
}

/**
 * The level's name is the picture's alternative text, so the emblem can be read out even where no
 * caption stands next to it.
 */
export const StatusEmblem = ({ level, size = "md" }: EmblemProps) => (
  <span className={cls(css.emblem, css[size])} style={toneStyle(level.color)}>
    <img src={mediaUrl(level.picture)!} alt={level.name} loading="lazy" draggable={false} />
  </span>
)

/** `share`: 0 to 1. */
export const Bar = ({ share }: { share: number }) => (
  <span className={css.bar}>
    <span style={{ width: `${Math.min(1, share) * 100}%` }} />
  </span>
)

/** Where the player stands; a guest learns where they would begin. */
export function StatusCard({ more = true }: { more?: boolean }) {
  const { user, turnover, auth } = useCasino()
  // Only the colour and the emblem follow this level. The heading for guests spells the name out
  // in another grammatical case, so renaming the level means changing that text by hand.
  const first = STATUS_LEVELS[0]!
  if (!user) {
    return (
      <section className={css.status} style={toneStyle(first.color)}>
        <StatusEmblem level={first} size="lg" />
        <div>
          <small>Ваш путь начинается с</small>
          <h3>Ящерицы</h3>
          <p>Зарегистрируйтесь — каждая ставка будет поднимать ваш статус до Велломирка.</p>
          <button type="button" className="btn amber sm" onClick={() => auth("register")}>
            Зарегистрироваться
          </button>
        </div>
      </section>
    )
  }
  // A turnover of 4000 lies between 1000 and 10 000: share is 3000 / 9000, a third, and 6000 are
  // left. The two sums are rounded in opposite directions: at 99.4 the card shows a turnover of 99
  // and 1 to go, so it doesn't promise the next level too early.
  const { current, next, share, left } = statusOf(turnover)
  return (
    <section className={css.status} style={toneStyle(current.color)}>
      <StatusEmblem level={current} size="lg" />
      <div>
        <small>Текущий статус</small>
        <h3>{current.name}</h3>
        <p>
          {next ? (
            <>
              Сделайте ставки ещё на {fmtCasinoVlm(Math.ceil(left))} в этом месяце — и статус{" "}
              <b style={{ color: next.color }}>{next.name}</b>
            </>
          ) : (
            "Высший статус казино. Вы — Велломирк."
          )}
        </p>
        <Bar share={share} />
        <p className={css.turnover}>
          Оборот за этот месяц: {fmtCasinoVlm(Math.floor(turnover))}
          {more && <CasinoLink href="#/vip">Подробнее</CasinoLink>}
        </p>
      </div>
    </section>
  )
}

/**
 * The level that starts at 0 has no sum to name and gets fixed words instead. The others pass
 * their formatted sum to `text`, since the strip and the list of perks word it differently.
 */
const minOf = ({ min }: StatusLevel, text: (sum: string) => string) =>
  min === 0 ? "с регистрации" : text(fmtCasinoVlm(min))

/**
 * Levels below the held one get a full bar, and those above it show how far the turnover has come
 * from the level before. At 250 the level from 1000 stands at 150 / 900, while the one from 10 000
 * would be negative and is held at 0.
 */
export function LevelStrip() {
  const { user, turnover } = useCasino()
  const progress = user ? statusOf(turnover) : null
  // For a guest -1 matches no index and lies below them all, so no level is marked as current or
  // done.
  const held = progress?.index ?? -1
  return (
    <ol className={css.strip}>
      {STATUS_LEVELS.map((level, index) => (
        <li
          key={level.id}
          className={cls(index === held && css.current, index < held && css.done)}
          style={toneStyle(level.color)}
          aria-current={index === held || undefined}
        >
          {index === held && <span className={css.ribbon}>Текущий</span>}
          <StatusEmblem level={level} size="lg" />
          <b>{level.name}</b>
          <small>{minOf(level, (sum) => `${sum} в месяц`)}</small>
          <Bar share={!progress ? 0 : index <= held ? 1 : levelShare(index, progress.turnover)} />
        </li>
      ))}
    </ol>
  )
}

/**
 * The texts double as React keys and must differ. The last one takes its sum from TOP_LEVEL, so it
 * follows a change of the threshold, but the level's name in it is typed out.
 */
const HOW: [icon: IconName, text: string][] = [
  ["calendar", "Статус зависит от оборота за календарный месяц — суммы ваших ставок с 1-го числа."],
  ["slots", "Считается каждый спин в слотах, каждая покупка бонуса (по полной цене) и ставки в настольных играх."],
  ["ban", "Игра на бонусном балансе, пополнения и выводы в оборот не входят."],
  ["coin", "Еженедельный кэшбэк по статусу скоро заработает — о запуске сообщим в казино."],
  ["crown", `Высший статус — Велломирк, от ${fmtCasinoVlm(TOP_LEVEL.min)} оборота в месяц.`],
]

/**
 * The card is told to leave out its link to `#/vip`. The perks come from the same table as the
 * strip, so a new level appears in both without a change here.
 */
export const VipPage = () => (
  <>
    <section>
      <SectionHead title="Статусы Vellomirk" icon="crown" />
      <StatusCard more={false} />
    </section>
    <LevelStrip />
    <section>
      <SectionHead title="Привилегии" icon="gift" />
      <ul className={css.perks}>
        {STATUS_LEVELS.map((level) => (
          <li key={level.id} style={toneStyle(level.color)}>
            <StatusEmblem level={level} size="sm" />
            <div>
              <b>{level.name}</b> <small>{minOf(level, (sum) => `от ${sum} в месяц`)}</small>
              <p>Кэшбэк {level.cashback}% каждую неделю — скоро</p>
            </div>
          </li>
        ))}
      </ul>
    </section>
    <section>
      <SectionHead title="Как растёт статус" icon="chart" />
      <ul className={css.how}>
        {HOW.map(([icon, text]) => (
          <li key={text}>
            <Icon name={icon} size={20} />
            {text}
          </li>
        ))}
      </ul>
    </section>
  </>
)
