/*
 * Draws the row of tab buttons. The caller decides which tabs exist and what their badges say,
 * while the current tab is read from the `place` store. A press goes back to that store through
 * `pressTab`, and the changed `tab` renders the bar again.
 */
import { useStore } from "zustand"
import { countText } from "@/core/base/format.ts"
import type { IconName } from "@/core/ui/icon.tsx"
import { Icon } from "@/core/ui/kit.ts"
import type { AppTab, Navigation } from "./navigation.ts"
import css from "./tab-bar.module.css"

/**
 * The order here is the order on the screen; tabs that `has` refuses are left out without a gap.
 */
const TABS: { key: AppTab; label: string; icon: IconName }[] = [
  { key: "chats", label: "Чаты", icon: "chat" },
  { key: "calls", label: "Звонки", icon: "phone" },
  { key: "wallet", label: "Кошелёк", icon: "wallet" },
  { key: "services", label: "Продукты", icon: "grid" },
  { key: "settings", label: "Настройки", icon: "settings" },
]

interface Props {
  place: Navigation
  has: (tab: AppTab) => boolean
  /**
   * A tab without an entry counts as 0, and 0 shows no badge.
   */
  badges: Partial<Record<AppTab, number>>
}

export function TabBar({ place, has, badges }: Props) {
  // Selecting the tab alone keeps the bar from rendering when another field of the store changes.
  const current = useStore(place, (now) => now.tab)
  return (
    <nav className={css.bar} aria-label="Разделы">
      {TABS.filter((tab) => has(tab.key)).map(({ key, label, icon }) => {
        const count = badges[key] ?? 0
        return (
          <button
            key={key}
            type="button"
            className={css.tab}
            aria-current={key === current ? "page" : undefined}
            onClick={() => place.pressTab(key)}
          >
            <span className={css.icon}>
              <Icon name={icon} size={23} stroke={key === current ? 2.1 : 1.8} />
              {count > 0 && <span className={`badge ${css.badge}`}>{countText(count)}</span>}
            </span>
            <span className={css.label}>{label}</span>
          </button>
        )
      })}
    </nav>
  )
}
