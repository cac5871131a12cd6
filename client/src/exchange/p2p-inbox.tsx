import type { P2PListing, P2POverview } from "@contract/p2p.ts"
import { Activity, useState } from "react"
import type { Load } from "@/core/hooks/use-load.ts"
import { Screen, Waiting } from "@/core/ui/kit.ts"
import { LEVELS } from "@/core/ui/overlays.ts"
import { useDismiss } from "@/core/ui/use-dismiss.ts"
import { COIN, fmtVlm } from "@/wallet/shared/money.ts"
import { useWallet } from "@/wallet/shared/use-wallet.ts"
import { DealSheet } from "./deal-sheet.tsx"
import { P2PDealsList } from "./deals-list.tsx"
import { CloseListing, OnlineSwitch } from "./listing-controls.tsx"
import { P2PListingEditor } from "./listing-editor.tsx"
import { isActiveOrder } from "./order-texts.ts"
import css from "./p2p-inbox.module.css"
import { useSeenMap } from "./shared/p2p-marks.ts"
import { useOverview } from "./shared/use-overview.ts"

/** The person's listing with its deals, opened from the chat list. */
export function P2PInbox({ onBack }: { onBack: () => void }) {
  const overview = useOverview()
  const { reload } = overview
  const [deal, setDeal] = useState<number | null>(null)
  const closeDeal = () => {
    setDeal(null)
    void reload()
  }
  useDismiss(LEVELS.screen, closeDeal, deal !== null)
  return (
    <>
      {/* Kept: coming back, the person finds the place they left. */}
      <Activity mode={deal === null ? "visible" : "hidden"}>
        <OwnListing overview={overview} onOpenDeal={setDeal} onBack={onBack} />
      </Activity>
      {deal !== null && <DealSheet key={deal} id={deal} asScreen onClose={closeDeal} onChanged={() => void reload()} />}
    </>
  )
}

interface ListingProps {
  overview: Load<P2POverview>
  onOpenDeal: (id: number) => void
  onBack: () => void
}

function OwnListing({ overview, onOpenDeal, onBack }: ListingProps) {
  const { data, error, reload, setData } = overview
  const { wallet } = useWallet()
  const seen = useSeenMap()
  const [isEditing, setEditing] = useState(false)
  useDismiss(LEVELS.screen, () => setEditing(false), isEditing)

  if (!data) {
    return (
      <Screen title="Объявление" onBack={onBack}>
        <Waiting error={error} onRetry={reload} />
      </Screen>
    )
  }

  const { listing, orders } = data
  const take = (next: P2PListing) => setData((old) => ({ ...old!, listing: next }))
  const hasContent = listing?.listed || orders.length > 0
  if (isEditing || !hasContent) {
    const saved = (next: P2PListing) => {
      take(next)
      const isNew = next.listed && !listing?.listed
      // The switch alone closes nothing: something may be typed below it.
      const isSwitch = next.listed === listing?.listed && next.online !== listing.online
      if (isNew) onBack()
      else if (!isSwitch) setEditing(false)
    }
    return (
      <Screen
        title={listing?.listed ? "Изменить объявление" : "Новое объявление"}
        bodyClass="pad"
        onBack={hasContent ? () => setEditing(false) : onBack}
      >
        <P2PListingEditor data={data} wallet={wallet} onSaved={saved} />
      </Screen>
    )
  }

  const deals = (
    <>
      <h2 className="section-h">Сделки</h2>
      <P2PDealsList data={data} seen={seen} onlyDeals onOpenDeal={({ id }) => onOpenDeal(id)} />
    </>
  )
  if (!listing?.listed) {
    return (
      <Screen title="Сделки P2P" onBack={onBack} bodyClass="pad">
        <button type="button" className="btn primary block" onClick={() => setEditing(true)}>
          Выставить объявление
        </button>
        <p className="hint">
          Сумма объявления сразу заморозится. Снять можно, когда нет незавершённых сделок и споров.
        </p>
        {deals}
      </Screen>
    )
  }
  return (
    <Screen
      title="Объявление"
      subtitle={listing.online_now ? "На линии" : "Не на линии"}
      onBack={onBack}
      bodyClass="pad"
      right={
        <button type="button" className="btn ghost sm" onClick={() => setEditing(true)}>
          Изменить
        </button>
      }
    >
      <CloseListing orders={orders} onClosed={onBack} />
      <section className={`card ${css.state}`}>
        <span>
          <b>
            Заморожено {fmtVlm(listing.listing_hold)} {COIN}
          </b>
          <span className="hint">
            На балансе {fmtVlm(listing.balance)}.{" "}
            {orders.some(isActiveOrder)
              ? "Сначала завершите сделки и споры."
              : "После снятия остаток сразу вернётся на баланс."}
          </span>
        </span>
        <OnlineSwitch listing={listing} onSaved={take} />
      </section>
      {deals}
    </Screen>
  )
}
