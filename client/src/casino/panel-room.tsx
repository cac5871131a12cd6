/*
 * Frames the casino inside the messenger: a header with the balances, a row of tabs, the current
 * page and the legal links, all in one scrolling box. The page is chosen by the parent, and the
 * tabs only report a press through `onPage`. For each page visited the room keeps a place object
 * with its scroll position, written while scrolling and read back when the page returns.
 */
import type { CasinoSummary } from "@contract/casino.ts"
import { type ReactNode, useLayoutEffect, useRef, useState } from "react"
import { Icon } from "@/core/ui/icon.tsx"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { CasinoContext, type CasinoPlace, useCasino } from "./context.tsx"
import { LegalLinks } from "./legal/legal-links.tsx"
import css from "./panel.module.css"

/**
 * The ids are the page names that `PanelPage` switches on, with "home" falling to its default
 * case.
 */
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
  const casino = useCasino()
  const room = useRef<HTMLDivElement>(null)
  const { balance, bonus: state, bank } = summary
  const bonus = state?.bonus
  // Dismissing leads back to the home page first. There the last argument turns this off, so the
  // room no longer catches it.
  useDismiss(LEVELS.screen, () => onPage("home"), page !== "home")
  // Made once and changed in place, so that scrolling causes no render. It lasts as long as the
  // room is mounted, and then the places are lost.
  const [places] = useState(() => new Map<string, CasinoPlace>())
  const place = places.get(page) ?? { top: 0 }
  places.set(page, place)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top, or where the person left it
  useLayoutEffect(() => {
    // Runs before the browser paints, so the page doesn't flash at the old position. Left at 640
    // pixels, it opens at 640 again, and a page not seen before opens at 0.
    room.current?.scrollTo({ top: place.top })
    // The tabs may be wider than the screen, and "nearest" moves them only if the current one is
    // out of view.
    room.current?.querySelector("[aria-label='Казино'] [aria-current]")?.scrollIntoView({ block: "nearest" })
  }, [page])
  return (
    <div
      ref={room}
      className={css.room}
      onScroll={({ currentTarget }) => {
        place.top = currentTarget.scrollTop
      }}
    >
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
          <button type="button" className="btn amber" onClick={casino.cashier}>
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
      <CasinoContext value={{ ...casino, place }}>{children}</CasinoContext>
      <LegalLinks />
    </div>
  )
}
