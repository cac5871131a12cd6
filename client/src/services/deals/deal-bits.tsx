/*
 * Renders small read-only pieces about a deal and its parties. Status looks and progress come from
 * lookup tables with fallbacks for a missing entry. Only the reputation chip loads data itself,
 * and it stores the user id with the answer to know whom the answer is about.
 */
import type { DealReputationReply, DealSide, DealStatus } from "@contract/deals.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { cls } from "@/core/ui/cls.ts"
import { Avatar } from "@/core/ui/kit.ts"
import css from "./deal-bits.module.css"
import { DEAL_PROGRESS, STATUS } from "./deal-status.ts"

/** A newer service may have more of them. */
const lookOf = (status: string) => STATUS[status as DealStatus] ?? { label: status }

export function StatusChip({ status }: { status: string }) {
  const { label, color } = lookOf(status)
  return <span className={cls("chip", color)}>{label}</span>
}

export function DealProgress({ status }: { status: DealStatus }) {
  // A status without an entry lights no step; an entry of 2 lights steps 1 and 2 of the four.
  const lit = DEAL_PROGRESS[status] ?? 0
  const isBad = status === "disputed" || status === "refunded"
  return (
    <div className={cls(css.progress, isBad && css.bad)} aria-hidden="true">
      {[1, 2, 3, 4].map((step) => (
        <i key={step} className={cls(step <= lit && css.lit)} />
      ))}
    </div>
  )
}

/** An account that is gone has none. */
export const handleOf = ({ username }: Pick<DealSide, "username">) => (username ? `@${username}` : "удалённый аккаунт")

/** The other side of the deal. */
export function OtherSide({ side, isSeller }: { side: DealSide; isSeller: boolean }) {
  return (
    <span className={css.side}>
      <Avatar user={side} size={18} />
      <span>
        {isSeller ? "продавец" : "покупатель"} {handleOf(side)}
      </span>
    </span>
  )
}

/** Nothing until it is known. */
export function DealReputation({ userId }: { userId: number }) {
  const { data } = useLoad(
    async (signal) => {
      const { reputation } = await api<DealReputationReply>(`/api/deals/reputation/${userId}`, { signal })
      return { ...reputation, userId }
    },
    [userId],
  )
  // After `userId` changes, the data held may still be the previous user's, so it is shown only
  // when the ids match.
  if (data?.userId !== userId) return null
  const { deals_done, disputes_lost } = data
  // One lost dispute is enough for red. The `> 0` matters: React prints a bare 0 but skips false.
  return (
    <span className={cls("chip", disputes_lost ? "red" : "green")} title="Репутация в сделках">
      {deals_done} сделок{disputes_lost > 0 && ` · ${disputes_lost} проигр. спор`}
    </span>
  )
}
