import type { MeReply } from "@contract/auth.ts"
import type { PremiumStatus } from "@contract/premium.ts"
import { type ReactNode, useState } from "react"
import { formatDate } from "@/core/base/dates.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useApp } from "@/core/session/use-app.ts"
import { Chevron, Icon, Row, Sheet, Waiting } from "@/core/ui/kit.ts"
import { PremiumPanel } from "@/screens.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import css from "./premium.module.css"
import settings from "./settings.module.css"

export interface Premium {
  active: boolean
  status?: PremiumStatus
  reload: () => Promise<void>
  openSheet: (kind: "banner" | "offer") => void
  sheet: "banner" | "offer" | null
  closeSheet: () => void
}

export function usePremium(): Premium {
  const { data: status, reload } = useLoad(() => api<PremiumStatus>("/api/vlm/premium"), [])
  const [sheet, setSheet] = useState<Premium["sheet"]>(null)
  const active = status?.active === true
  return {
    active,
    status,
    reload,
    sheet,
    openSheet: setSheet,
    closeSheet: () => setSheet(null),
  }
}

/** The title of what needs Premium. */
export function PremiumTitle({ children }: { children: ReactNode }) {
  return (
    <span className={settings.titled}>
      {children}
      <span className="chip amber">Premium</span>
    </span>
  )
}

function lineOf(status: PremiumStatus | undefined): string {
  if (status?.staff) return "Включён навсегда"
  const until = status?.active && formatDate(status.until)
  if (until) return `Активен до ${until} · продлить`
  return "Звёздочка у имени, без рекламы, файлы до 500 МБ, тревожный PIN, маскировка…"
}

export function PremiumBanner({ premium }: { premium: Premium }) {
  return (
    <Row
      className={css.banner}
      left={<span className={css.star}>⭐</span>}
      title={<b>Vellomirk Premium</b>}
      sub={lineOf(premium.status)}
      right={<Chevron />}
      onClick={() => premium.openSheet("banner")}
    />
  )
}

/** Opened by the banner it stays after a purchase; as an offer on the way to something else it makes way. */
export function PremiumSheet({ premium }: { premium: Premium }) {
  const { wallet, err, reload: reloadWallet } = useWallet()
  const setUser = useApp((app) => app.setUser)
  const { sheet, closeSheet } = premium
  if (!sheet) return null

  const onChanged = () => {
    void premium.reload()
    reloadWallet()
    if (sheet === "offer") closeSheet()
    api<MeReply>("/api/me").then(
      ({ user }) => setUser(user),
      () => {},
    )
  }
  return (
    <Sheet open tall title="Vellomirk Premium" onClose={closeSheet}>
      {sheet === "offer" && (
        <p className={`notice ${css.offer}`}>
          <Icon name="star" size={18} />
          Premium покупается отдельно, за USDT VLM.
        </p>
      )}
      {wallet ? <PremiumPanel wallet={wallet} onChanged={onChanged} /> : <Waiting error={err} onRetry={reloadWallet} />}
    </Sheet>
  )
}
