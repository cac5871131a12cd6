import { useCallback, useEffect, useState } from "react"
import { raise } from "@/core/base/window-events.ts"
import { parseCasinoHash } from "../context.tsx"

/** What the casino's panel draws; a guest sees some of them too. */
const PANEL_PAGES = ["home", "slots", "crash", "live", "tournaments", "promo", "vip", "history", "profile", "bonuses"]
/** What the site draws itself. */
export const SITE_PAGES = ["p2p", "wallet", "support", "legal"]
const CASINO_PAGES = [...PANEL_PAGES, "referral", ...SITE_PAGES]
const PAGE_ALIASES: Record<string, string | undefined> = { tables: "crash", top: "tournaments" }

export type CasinoRoute = [page: string, sub: string]

export function readRoute(hash: string): CasinoRoute {
  const [name, sub] = parseCasinoHash(hash)
  const page = PAGE_ALIASES[name] ?? name
  return CASINO_PAGES.includes(page) ? [page, sub] : ["home", ""]
}

const current = () => readRoute(location.hash)

/** The place in the address's hash. `go` to where one is already draws it anew. */
export function useHashRoute(): [route: CasinoRoute, go: (hash: string) => void] {
  const [route, setRoute] = useState(current)
  const follow = useCallback(() => {
    raise("vm:elsewhere")
    setRoute(current())
  }, [])
  useEffect(() => {
    window.addEventListener("hashchange", follow)
    return () => window.removeEventListener("hashchange", follow)
  }, [follow])
  const go = useCallback(
    (hash: string) => {
      if (location.hash === hash) follow()
      else location.hash = hash
    },
    [follow],
  )
  return [route, go]
}
