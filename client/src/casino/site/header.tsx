import type { CSSProperties } from "react"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import { COIN, fmtMoney } from "@/wallet/shared/money.ts"
import { useShowRub } from "@/wallet/shared/use-wallet.ts"
import { toneStyle } from "../catalog/catalog-pages.tsx"
import { CasinoLink, fmtCasinoVlm, useCasino } from "../context.tsx"
import { statusOf, wholePercent } from "../status/levels.ts"
import { Bar, StatusEmblem } from "../status/status.tsx"
import css from "./header.module.css"
import { Popup } from "./popup.tsx"

interface ChipProps {
  /** Null as long as it isn't known. */
  balance: number | null
  /** Roubles for one USDT. */
  rub: number | null
}

export function BalanceChip({ balance, rub }: ChipProps) {
  const { cashier } = useCasino()
  const [inRub] = useShowRub()
  const money = balance === null ? "…" : fmtMoney(balance, rub, inRub)
  // Where there is little room, the unit is cut, and never the sum.
  const [sum, unit] = money.endsWith(COIN) ? [money.slice(0, -COIN.length - 1), COIN] : [money]
  return (
    <div className={css.chip}>
      <CasinoLink href="#/wallet" title="Кошелёк">
        <Icon name="coin" size={22} className={css.coin} />
        <span>
          <small>Баланс</small>
          <b>
            <span>{sum}</span>
            {unit && <span> {unit}</span>}
          </b>
        </span>
      </CasinoLink>
      <button type="button" className="btn amber sm" aria-label="Пополнить" onClick={cashier}>
        <Icon name="plus" size={18} />
        <span>Пополнить</span>
      </button>
    </div>
  )
}

export function GuestButtons() {
  const { auth } = useCasino()
  return (
    <>
      <button type="button" className="btn ghost sm" onClick={() => auth("login")}>
        Вход
      </button>
      <button type="button" className="btn amber sm" onClick={() => auth("register")}>
        Регистрация
      </button>
    </>
  )
}

const MENU: [label: string, href: string, icon: IconName][] = [
  ["Профиль", "#/profile", "user"],
  ["Кошелёк", "#/wallet", "wallet"],
  ["Бонусы", "#/bonuses", "gift"],
  ["Статус", "#/vip", "crown"],
  ["P2P-обмен", "#/p2p", "exchange"],
  ["Пригласить друга", "#/referral", "users"],
  ["История игр", "#/history", "history"],
]

interface MenuProps {
  name: string
  onLogout: () => void
}

export function UserMenu({ name, onLogout }: MenuProps) {
  const { turnover, support } = useCasino()
  const { current, next, share, left } = statusOf(turnover)
  const ring = { ...toneStyle(current.color), "--share": `${share * 100}%` } as CSSProperties
  return (
    <Popup
      label={`Профиль · статус ${current.name}`}
      className={css.user}
      face={
        <>
          <span className={css.ring} style={ring}>
            <StatusEmblem level={current} size="sm" />
          </span>
          <span className={css.level}>
            <b>{current.name}</b>
            <small>{next ? `${wholePercent(share)}% до «${next.name}»` : "высший статус"}</small>
          </span>
        </>
      }
    >
      <CasinoLink href="#/vip" className={css.card} style={toneStyle(current.color)}>
        <StatusEmblem level={current} />
        <span>
          <b>{name}</b>
          <small>{current.name}</small>
          <Bar share={share} />
          <small>{next ? `до «${next.name}» — ${fmtCasinoVlm(Math.ceil(left))}` : "Высший статус казино"}</small>
        </span>
      </CasinoLink>
      <nav className={css.menu} aria-label="Профиль">
        {MENU.map(([label, href, icon]) => (
          <CasinoLink key={href} href={href}>
            <Icon name={icon} size={20} />
            {label}
          </CasinoLink>
        ))}
        <button type="button" onClick={support}>
          <Icon name="headphones" size={20} />
          Поддержка
        </button>
        <button type="button" className={css.out} onClick={onLogout}>
          <Icon name="logout" size={20} />
          Выйти
        </button>
      </nav>
    </Popup>
  )
}
