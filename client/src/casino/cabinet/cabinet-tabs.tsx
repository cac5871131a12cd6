/*
 * Draws the row of links between the player's own pages and keeps the current one in sight.
 * CabinetTabs gives way when the casino context has go, and only otherwise mounts Tabs, whose ref
 * and effect belong to the row.
 */
import { useLayoutEffect, useRef } from "react"
import { Icon } from "@/core/ui/icon.tsx"
import catalog from "../catalog/catalog.module.css"
import { newsCount } from "../catalog/news-count.tsx"
import { CasinoLink, useCasino } from "../context.tsx"

/**
 * Each id is also the hash route of its page, and CabinetTab is derived from this list, so
 * renaming one affects both.
 */
const CABINET_TABS = [
  { id: "profile", label: "Профиль", icon: "user" },
  { id: "wallet", label: "Кошелёк", icon: "wallet" },
  { id: "p2p", label: "P2P", icon: "exchange" },
  { id: "bonuses", label: "Бонусы", icon: "gift" },
  { id: "vip", label: "Статус", icon: "crown" },
  { id: "referral", label: "Друзья", icon: "users" },
  { id: "history", label: "История игр", icon: "history" },
] as const
export type CabinetTab = (typeof CABINET_TABS)[number]["id"]

interface Props {
  active: CabinetTab
  p2pNew?: number
}

/** The way between a player's own pages. In the messenger the casino has its tabs above. */
export const CabinetTabs = (props: Props) => !useCasino().go && <Tabs {...props} />

function Tabs({ active, p2pNew = 0 }: Props) {
  const row = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the marked one has changed
  useLayoutEffect(() => {
    // Finds the tab by aria-current, which is left undefined on the others. Centring is sideways;
    // block nearest avoids moving the page vertically when the row is already visible.
    row.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest", inline: "center" })
  }, [active])
  return (
    <nav ref={row} className={catalog.filters} aria-label="Личный кабинет">
      {CABINET_TABS.map(({ id, label, icon }) => (
        <CasinoLink key={id} href={`#/${id}`} aria-current={id === active ? "page" : undefined}>
          <Icon name={icon} size={18} />
          {label}
          {id === "p2p" && newsCount(p2pNew)}
        </CasinoLink>
      ))}
    </nav>
  )
}
