import type { BoardReviewQueue } from "../../contract/board.ts"
import type { UserRecord } from "../base/accounts.ts"
import { Failure, forbidden, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { personOf } from "../chats/chat-views.ts"
import { decide } from "./board-publishing.ts"
import { type BoardListingRecord, bannedSellers, boardListings, keepSeller, sellerOf } from "./board-records.ts"
import { listingFor } from "./board-views.ts"

const REASONS: Record<string, string> = {
  scam: "Мошенничество",
  illegal: "Запрещённый товар",
  spam: "Спам / дубликаты",
  fake: "Неверное описание",
  other: "Другое",
}
export const isReportReason = (reason: string) => Object.hasOwn(REASONS, reason)

/** For the team; the seller doesn't learn of complaints. */
function noteOf({ reports = {}, moderation_note }: BoardListingRecord): string | undefined {
  const reasons = Object.values(reports)
  if (reasons.length === 0) return moderation_note
  return `Жалобы (${reasons.length}): ${[...new Set(reasons)].map((reason) => REASONS[reason]).join(", ")}`
}

/** The team reads what the check by words has doubts about, and what people complain of. */
export function boardModeration(app: Service) {
  const { http } = app
  const onlyTeam = ({ staff }: UserRecord) => {
    if (!staff) throw forbidden()
  }
  const waits = ({ status, reports }: BoardListingRecord) =>
    status === "review" || (status !== "removed" && reports !== undefined)

  http.get("/api/board/admin/review", ({ user }): BoardReviewQueue => {
    onlyTeam(user)
    return {
      listings: boardListings(app)
        .filter(waits)
        .map((listing) => ({ ...listingFor(app, user.id, listing), moderation_note: noteOf(listing) })),
      banned: bannedSellers(app).map(({ id, banned_until }) => ({
        id,
        username: personOf(app, user.id, id).username,
        banned_until: banned_until!,
      })),
    }
  })

  http.post("/api/board/admin/listings/:id{[0-9]+}/decide", ({ user, params, body }) => {
    onlyTeam(user)
    const listing = boardListings(app).get(Number(params.id))
    if (!listing) throw notFound("Объявление не найдено")
    // Somebody else of the team was quicker, or the seller has taken it back.
    if (!waits(listing)) throw new Failure(409, "Объявление уже не ждёт решения", "DECIDED")
    decide(app, listing, body.allowed === true, textOf(body.reason, "причину", 500, false))
  })

  http.post("/api/board/admin/sellers/:id{[0-9]+}/unban", ({ user, params }) => {
    onlyTeam(user)
    const seller = sellerOf(app, Number(params.id))
    if (!seller.banned_until) return
    keepSeller(app, { ...seller, banned_until: undefined, strikes: 0 })
    tellPerson(app, seller.id, "Запрет на размещение снят: вы снова можете продавать на Доске.")
    app.sockets.sendTo([seller.id, user.id], "board:listing", () => ({ id: 0 }))
  })
}
