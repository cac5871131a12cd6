import { type ReactNode, useEffect, useState } from "react"
import { IconBtn } from "@/core/ui/kit.ts"
import { CasinoLogo } from "../catalog/casino-logo.tsx"
import { GameSearch } from "../catalog/game-search.tsx"
import { useCasino } from "../context.tsx"
import { BalanceChip, GuestButtons, UserMenu } from "./header.tsx"
import { BottomNav, CasinoFooter, NavDrawer, SideActions, SideCard, SideNav } from "./navigation.tsx"
import css from "./site.module.css"

interface Props {
  /** The page that is shown. */
  active: string
  children: ReactNode
  /** Deals with something new. */
  p2pNew?: number
  /** Of somebody signed in. */
  balance?: number | null
  rub?: number | null
  bell?: ReactNode
  name?: string
  onLogout?: () => void
}

const nothing = () => {}

/** What stands around every page of the site. */
export function CasinoLayout(props: Props) {
  const { active, children, p2pNew = 0, balance = null, rub = null, bell, name = "", onLogout = nothing } = props
  const { user } = useCasino()
  const [hasDrawer, setDrawer] = useState(false)
  const openDrawer = () => setDrawer(true)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each page begins at its top
  useEffect(() => {
    setDrawer(false)
    scrollTo(0, 0)
  }, [active])
  return (
    <div className={css.frame}>
      <aside className={css.side}>
        <CasinoLogo />
        <SideActions />
        <SideNav active={active} p2pNew={p2pNew} />
        <SideCard />
      </aside>
      <div className={css.main}>
        <header className={css.header}>
          <IconBtn name="menu" title="Меню" className={css.burger} onClick={openDrawer} />
          <span className={css.logo}>
            <CasinoLogo />
          </span>
          <GameSearch className={css.search} />
          {user ? (
            <>
              <BalanceChip balance={balance} rub={rub} />
              {bell}
              <UserMenu name={name} onLogout={onLogout} />
            </>
          ) : (
            <GuestButtons />
          )}
        </header>
        <main className={css.content}>{children}</main>
        <CasinoFooter />
      </div>
      <NavDrawer open={hasDrawer} onClose={() => setDrawer(false)} active={active} p2pNew={p2pNew} />
      <BottomNav active={active} onMenu={openDrawer} />
    </div>
  )
}
