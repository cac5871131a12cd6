import { randomInt } from "node:crypto"
import type { GiveawayRecord, GiveawayReply } from "../../contract/giveaway.ts"
import { DAY, serverTime } from "../base/clock.ts"
import { badInput, Failure, forbidden, notFound } from "../base/failure.ts"
import { textOf } from "../base/input.ts"
import type { Service } from "../base/service.ts"
import { checkMayWrite, openChat } from "../chats/chat-ops.ts"
import { personOf } from "../chats/chat-views.ts"
import { confirmSum, give, type Held, MILLION, readAmount, refund, spendHeld, take } from "../people/balances.ts"

const MOST_PEOPLE = 200
const OPEN_MS = DAY
/** The smallest share; the others are multiples of it, but for the last. */
const CENT = MILLION / 100

interface Giveaway extends Pick<GiveawayRecord, "mode" | "count"> {
  id: number
  chat_id: number
  creator_id: number
  note?: string
  total: number
  /** What nobody has taken yet. */
  rest: Held
  claims: { user_id: number; sum: number }[]
  status: "open" | "done" | "expired"
  /** Milliseconds. */
  until: number
}

/** Of what is left, for the next one of so many people. */
function shareOf({ mode, count, total, rest, claims }: Giveaway): number {
  const people = count - claims.length
  if (people === 1) return rest.sum
  if (mode === "equal") return Math.floor(total / count / CENT) * CENT
  // On average everybody gets the same, whoever comes first.
  const most = Math.min((2 * rest.sum) / people, rest.sum - CENT * (people - 1))
  return CENT * randomInt(1, Math.max(1, Math.floor(most / CENT)) + 1)
}

export function giveaways(app: Service) {
  const { http, accounts, clock, state } = app
  const table = state.table<Giveaway>("giveaways")

  const replyFor = (readerId: number, giveaway: Giveaway): GiveawayReply => {
    const { id, status, count, mode, note, creator_id, claims } = giveaway
    const mine = claims.find(({ user_id }) => user_id === readerId)
    const people = claims.map(({ user_id }) => personOf(app, readerId, user_id))
    return {
      giveaway: {
        id,
        status,
        count,
        mode,
        note,
        creator_id,
        total: giveaway.total / MILLION,
        expires_at: serverTime(giveaway.until),
        claimed: claims.length,
        my_amount: mine ? mine.sum / MILLION : null,
        claims: people.map(({ display_name, username }) => ({ display_name, username })),
      },
    }
  }

  http.post("/api/vlm/giveaways", async ({ user, body }): Promise<GiveawayReply> => {
    const sum = readAmount(body.total)
    const count = Number(body.count)
    if (!(Number.isInteger(count) && count >= 1 && count <= MOST_PEOPLE)) throw badInput("Получателей — от 1 до 200")
    if (!(sum >= count * CENT)) throw badInput("Каждому должно достаться не меньше 0,01 USDT VLM")
    const note = textOf(body.note, "пожелание", 120, false) || undefined
    await confirmSum(app, user.id, sum, body.auth_key)
    const entry = openChat(app, user.id, body.chat_id)
    if (entry.chat.type !== "group") throw badInput("Раздать можно только в группе")
    // A giveaway is announced by a message: without the right to write one nobody would learn of it.
    checkMayWrite(app, entry)
    const { held } = take(app, user.id, { sum, type: "giveaway", chat_id: entry.chat.id, note })
    const giveaway = table.put({
      count,
      note,
      total: sum,
      rest: held,
      claims: [],
      status: "open",
      id: state.nextId("giveaways"),
      chat_id: entry.chat.id,
      creator_id: user.id,
      mode: body.mode === "equal" ? "equal" : "random",
      until: clock.now() + OPEN_MS,
    })
    return replyFor(user.id, giveaway)
  })

  const openGiveaway = (userId: number, id: unknown): Giveaway => {
    const giveaway = table.get(Number(id))
    if (!giveaway) throw notFound("Такой раздачи нет")
    openChat(app, userId, giveaway.chat_id)
    return giveaway
  }
  http.get("/api/vlm/giveaways/:id{[0-9]+}", ({ user, params }) => replyFor(user.id, openGiveaway(user.id, params.id)))

  http.post("/api/vlm/giveaways/:id{[0-9]+}/claim", ({ user, params }): GiveawayReply => {
    const giveaway = openGiveaway(user.id, params.id)
    if (giveaway.creator_id === user.id) throw forbidden("Это ваша раздача")
    if (giveaway.claims.some(({ user_id }) => user_id === user.id)) return replyFor(user.id, giveaway)
    if (giveaway.status === "done") throw new Failure(409, "Всё уже разобрали")
    if (giveaway.status !== "open" || giveaway.until <= clock.now()) throw new Failure(410, "Раздача завершена")
    const sum = shareOf(giveaway)
    giveaway.rest = spendHeld(giveaway.rest, sum)
    giveaway.claims.push({ user_id: user.id, sum })
    if (giveaway.claims.length === giveaway.count) giveaway.status = "done"
    table.put(giveaway)
    give(app, user.id, {
      sum,
      type: "giveaway",
      chat_id: giveaway.chat_id,
      party_id: giveaway.creator_id,
      note: giveaway.note,
    })
    return replyFor(user.id, giveaway)
  })

  clock.everySecond(() => {
    for (const giveaway of table.filter(({ status, until }) => status === "open" && until <= clock.now())) {
      table.put({ ...giveaway, status: "expired" })
      if (accounts.users.get(giveaway.creator_id)) refund(app, giveaway.creator_id, giveaway.rest, { type: "giveaway" })
    }
  })
}
