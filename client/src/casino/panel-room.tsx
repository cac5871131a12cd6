import type { CasinoSummary } from "@contract/casino.ts"
import { type ReactNode, useEffect, useRef } from "react"
import { Icon } from "@/core/ui/icon.tsx"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { useCasino } from "./context.tsx"
import { LegalLinks } from "./legal/legal-links.tsx"
import css from "./panel.module.css"

const PANEL_TABS = [
  { id: "home", label: "Главная", icon: "home" },
  { id: "slots", label: "Слоты", icon: "slots" },
  { id: "crash", label: "Столы", icon: "cards" },
  { id: "tournaments", label: "Турниры", icon: "trophy" },
  { id: "bonuses", label: "Бонусы", icon: "gift" },
  { id: "promo", label: "Акции", icon: "megaphone" },
  { id: "referral", label: "Друзья", icon: "users" },
  { id: "vip", label: "Статусы", icon: "crown" },
  { id: "history", label: "История", icon: "history" },
] as const

interface RoomProps {
  summary: CasinoSummary
  page: string
  onPage: (page: string) => void
  children: ReactNode
}

/** The casino's own walls inside the messenger. */
export function PanelRoom({ summary, page, onPage, children }: RoomProps) {
  const { cashier } = useCasino()
  const room = useRef<HTMLDivElement>(null)
  const { balance, bonus: state, bank } = summary
  const bonus = state?.bonus
  useDismiss(LEVELS.screen, () => onPage("home"), page !== "home")
  /** How far each page was scrolled. */
  const places = useRef(new Map<string, number>()).current
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top, or where the person left it
  useEffect(() => {
    room.current?.scrollTo({ top: places.get(page) ?? 0 })
    room.current?.querySelector("[aria-label='Казино'] [aria-current]")?.scrollIntoView({ block: "nearest" })
  }, [page])
  return (
    <div ref={room} className={css.room} onScroll={({ currentTarget }) => places.set(page, currentTarget.scrollTop)}>
      <header className={css.balance}>
        <div>
          <small>Баланс</small>
          <b>
            {fmtVlm(balance)} <span>{COIN}</span>
          </b>
          {bonus && (
            <small>
              Бонусный: {fmtVlm(bonus.balance)}
              {bonus.spins_left > 0 && ` · ${bonus.spins_left} фриспинов`}
            </small>
          )}
        </div>
        {bank.paused ? (
          <span className="chip red">пауза</span>
        ) : (
          <button type="button" className="btn amber" onClick={cashier}>
            Пополнить
          </button>
        )}
      </header>
      <nav className={css.tabs} aria-label="Казино">
        {PANEL_TABS.map(({ id, label, icon }) => (
          <button key={id} type="button" aria-current={id === page ? "page" : undefined} onClick={() => onPage(id)}>
            <Icon name={icon} size={18} />
            {label}
          </button>
        ))}
      </nav>
      {children}
      <LegalLinks />
    </div>
  )
}
