/*
 * Puts together the player's profile page: tabs, a header with name and status, the status card,
 * lifetime figures, bonus cards and a link to the tournaments. It loads nothing itself. Figures
 * come from data, the name from user and the status from the turnover in the casino context, while
 * logging out and opening the cashier are left to the parent's callbacks.
 */
import type { CasinoSummary } from "@contract/casino.ts"
import type { User } from "@contract/user.ts"
import type { ReactNode } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { Icon } from "@/core/ui/kit.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { SectionHead } from "../catalog/section-head.tsx"
import { CasinoLink, fmtCasinoVlm, useCasino } from "../context.tsx"
import { statusOf } from "../status/levels.ts"
import { StatusCard, StatusEmblem } from "../status/status.tsx"
import css from "./cabinet.module.css"
import { CabinetFigures } from "./cabinet-figures.tsx"
import { CabinetTabs } from "./cabinet-tabs.tsx"

interface Props {
  data: CasinoSummary
  user: User
  onLogout: () => void
  onCashier: () => void
  /**
   * Ready-made content from the parent, placed between the figures and the tournaments.
   */
  bonusCards: ReactNode
}

/** "×12,5", and whole numbers from 100 on. */
export const fmtMultiplier = (value = 0) => `×${fmtVlm(value, value < 100 ? 2 : 0)}`

export function CasinoProfile({ data, user, onLogout, onCashier, bonusCards }: Props) {
  // The level and its colour follow this turnover from the context, not stats.turnover, which
  // feeds the figure below.
  const { turnover } = useCasino()
  const { current } = statusOf(turnover)
  const { stats } = data
  const { display_name, username, created_at } = user
  const since = formatDate(created_at)
  // Parts without a value are falsy and filtered out before joining, so a player without a
  // username gets a line that begins with the date and has no stray separator.
  const about = [username && `@${username}`, since && `с ${since}`, `статус «${current.name}»`]
  // Keys are the labels, in the order shown. stats may be absent, so each value is read with
  // optional chaining and the formatters have to cope with undefined; fmtMultiplier does so by
  // starting from 0. Rounds are printed without decimals.
  const figures = {
    "Оборот за всё время": fmtCasinoVlm(stats?.turnover),
    Раундов: fmtVlm(stats?.rounds, 0),
    Выиграно: fmtCasinoVlm(stats?.won),
    "Крупнейший выигрыш": fmtCasinoVlm(stats?.biggest_win),
    "Лучший множитель": fmtMultiplier(stats?.best_multiplier),
  }
  return (
    <>
      <CabinetTabs active="profile" />
      <section className={css.person} style={toneStyle(current.color)}>
        <StatusEmblem level={current} size="lg" />
        <div>
          <h1>{display_name || username || "Игрок"}</h1>
          <p>{about.filter(Boolean).join(" · ")}</p>
        </div>
        <div className={css.actions}>
          <button type="button" className="btn amber" onClick={onCashier}>
            <Icon name="wallet" size={18} /> Касса
          </button>
          <button type="button" className="btn ghost" onClick={onLogout}>
            <Icon name="logout" size={18} /> Выйти
          </button>
        </div>
      </section>
      <section>
        <StatusCard />
      </section>
      <CabinetFigures of={figures} />
      {bonusCards}
      <section>
        <SectionHead title="Мои турниры" icon="trophy" href="#/tournaments" />
        <CasinoLink href="#/tournaments" className={css.entry}>
          <Icon name="trophy" size={24} />
          <span>
            <b>Рейтинг месяца</b>
            <small>оборот этого месяца — в таблице</small>
          </span>
          <Icon name="chevron" size={18} />
        </CasinoLink>
      </section>
      <p className="hint">
        Логин, пароль, код восстановления и устройства — в настройках мессенджера Vellomirk: аккаунт у казино и
        мессенджера один.
      </p>
    </>
  )
}
