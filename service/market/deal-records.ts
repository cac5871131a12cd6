import type { ServerTime } from "../../contract/common.ts"
import type { DealFileRef, DealRole, DealStage, DealStatus } from "../../contract/deals.ts"
import type { UserRecord } from "../base/accounts.ts"
import { type Service, shared } from "../base/service.ts"
import type { Held } from "../people/balances.ts"

interface StageRecord extends Pick<DealStage, "id" | "title" | "status"> {
  /** Millionths, as all sums here. */
  sum: number
  /** Delivered: then it is paid by itself. */
  due?: ServerTime
}

export interface DealRecord {
  id: number
  buyer_id: number
  seller_id: number
  title: string
  terms: string
  sum: number
  /** Paid by the buyer beside the sum. */
  fee: number
  /** The buyer's coins that still wait here, with what is left of the fee. */
  held: Held
  /** Of the sum, what the seller has got. */
  released: number
  status: DealStatus
  checklist: { text: string; done: boolean }[]
  /** Empty: paid at once. */
  stages: StageRecord[]
  /** The goods, where they are a key or the like (`openGoods`). */
  sealed?: string
  secret_revealed_at?: ServerTime
  /** The goods were there when the buyer paid: the time to look at them runs from then, whenever they are opened. */
  instant?: boolean
  accept_deadline: ServerTime
  auto_release_at?: ServerTime
  dispute_note?: string
  resolution_note?: string
  /** Who of the team decided it, and against whom. */
  arbiter_id?: number
  lost_by?: "buyer" | "seller"
  created_at: ServerTime
}

export interface DealMessageRecord {
  id: number
  deal_id: number
  user_id: number
  role: DealRole
  text: string
  file?: DealFileRef
  /** Name of the kept file. */
  stored?: string
  created_at: ServerTime
}

export const isActive = ({ status }: Pick<DealRecord, "status">) =>
  status === "funded" || status === "accepted" || status === "delivered"

/** Called off: the buyer has all of the money back. */
export const isPaidBack = ({ status, released }: Pick<DealRecord, "status" | "released">) =>
  (status === "expired" || status === "refunded") && released === 0

/** The money has gone to one side or the other. */
export const isOver = (deal: Pick<DealRecord, "status">) => !isActive(deal) && deal.status !== "disputed"

export const dealsTable = ({ state }: Pick<Service, "state">) => state.table<DealRecord>("deals")
export const dealMessages = ({ state }: Pick<Service, "state">) => state.table<DealMessageRecord>("deal_messages")

export const dealIndexes = shared((app) => {
  const table = dealsTable(app)
  return {
    boughtBy: table.index((deal) => deal.buyer_id),
    soldBy: table.index((deal) => deal.seller_id),
    active: table.index(isActive),
    in: table.index((deal) => deal.status),
    messages: dealMessages(app).index((message) => message.deal_id),
  }
})

export const partiesOf = ({ buyer_id, seller_id }: DealRecord) => [buyer_id, seller_id]

/** Files and goods: once it is decided, they are no longer the team's business. */
export const mayLookInto = ({ status }: DealRecord, role: DealRole) => role !== "arbiter" || status === "disputed"

/** A buyer who has got the money back doesn't get the goods as well. */
export const hasGoods = (deal: DealRecord, role: DealRole) =>
  deal.sealed !== undefined &&
  mayLookInto(deal, role) &&
  (role !== "buyer" || deal.status !== "refunded" || deal.secret_revealed_at !== undefined)

/** The team decides between others, never in deals of its own. */
export function roleIn(deal: DealRecord, user: UserRecord): DealRole | undefined {
  if (user.id === deal.buyer_id) return "buyer"
  if (user.id === deal.seller_id) return "seller"
  return user.staff && (deal.status === "disputed" || deal.arbiter_id === user.id) ? "arbiter" : undefined
}
