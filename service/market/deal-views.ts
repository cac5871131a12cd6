import type { DealReputation, DealRole, DealSide, DealSummary, EscrowDeal } from "../../contract/deals.ts"
import { RULES } from "../base/rules.ts"
import type { Service } from "../base/service.ts"
import { personOf } from "../chats/chat-views.ts"
import { MILLION } from "../people/balances.ts"
import { type DealRecord, dealIndexes, hasGoods } from "./deal-records.ts"

const sideOf = (app: Service, readerId: number, userId: number): DealSide => {
  const { id, username, display_name, avatar } = personOf(app, readerId, userId)
  return { id, username, display_name, avatar }
}

export function reputationOf(app: Service, userId: number): DealReputation {
  const { boughtBy, soldBy } = dealIndexes(app)
  const [bought, sold] = [boughtBy(userId), soldBy(userId)]
  return {
    deals_done: [...bought, ...sold].filter(({ status }) => status === "released").length,
    disputes_lost:
      bought.filter(({ lost_by }) => lost_by === "buyer").length +
      sold.filter(({ lost_by }) => lost_by === "seller").length,
  }
}

export function summaryFor(app: Service, deal: DealRecord, role: DealRole, readerId: number): DealSummary {
  const { id, title, status, sum, dispute_note = "" } = deal
  return {
    id,
    title,
    status,
    role,
    dispute_note,
    amount: sum / MILLION,
    buyer: sideOf(app, readerId, deal.buyer_id),
    seller: sideOf(app, readerId, deal.seller_id),
  }
}

export function dealFor(app: Service, deal: DealRecord, role: DealRole, readerId: number): EscrowDeal {
  const { buyer_id, seller_id, terms, checklist, stages } = deal
  return {
    ...summaryFor(app, deal, role, readerId),
    terms,
    checklist,
    fee: deal.fee / MILLION,
    reputation: { buyer: reputationOf(app, buyer_id), seller: reputationOf(app, seller_id) },
    milestones: stages.map(({ id, title, sum, status }) => ({ id, title, status, amount: sum / MILLION })),
    released_amount: deal.released / MILLION,
    has_secret: hasGoods(deal, role),
    secret_revealed_at: deal.secret_revealed_at ?? null,
    secret_dispute_hours: RULES.escrow.secret_dispute_hours,
    accept_deadline: deal.status === "funded" ? deal.accept_deadline : null,
    auto_release_at: deal.auto_release_at ?? null,
    resolution_note: deal.resolution_note ?? "",
    messages: dealIndexes(app)
      .messages(deal.id)
      .map(({ id, user_id, role, text, file, created_at }) => ({
        id,
        role,
        text,
        created_at,
        user: { id: user_id, username: personOf(app, readerId, user_id).username },
        file: file ?? null,
      })),
  }
}
