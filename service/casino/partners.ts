/*
 * Serves the referral side of the casino: promo codes, naming an inviter, the partners an agent
 * shares income with, and the partner programme. `partners` registers the routes, a clock task
 * that pays out when the month turns, and a lookup that puts the shares from agents ahead of the
 * exchange's ordinary ones. Routes that change codes or an agent's partners write to the tables
 * first and then build the whole cabinet anew, so the reply shows the change. Sums lie in the
 * tables as millionths and are divided only on their way into a reply.
 */
import type {
  AgentRecord,
  AttachReply,
  CasinoReferral,
  PartnerRecord,
  ReferralCabinet,
} from "../../contract/partners.ts"
import { findPromo, inviterOf, promoCodes } from "../account/invitations.ts"
import type { UserRecord } from "../base/accounts.ts"
import { badInput, Failure, notFound } from "../base/failure.ts"
import { nameOf, textOf } from "../base/input.ts"
import { RULES } from "../base/rules.ts"
import { type Service, shared } from "../base/service.ts"
import { tellPerson } from "../chats/bots.ts"
import { earnedThroughPartners, traderTerms } from "../exchange/referral-shares.ts"
import { MILLION } from "../people/balances.ts"
import {
  type AgentPowers,
  agents,
  type BranchRecord,
  branches,
  branchIncome,
  branchOf,
  dueOf,
  earningsOf,
  figuresFor,
  friendsIncome,
  friendsOf,
  mayNameInviter,
  payInviters,
  traderSharesOf,
} from "./partners-friends.ts"
import { changeBloggerCpa, type ProgrammeRecord, partnerFor, payPartners, programmes } from "./partners-programme.ts"
import { seedTeam } from "./partners-team.ts"
import { changePlayer, monthName, monthOf } from "./players.ts"

/**
 * Tested after the input is put in capitals, so "promo_1" is accepted and stored as "PROMO_1".
 */
const CODE = /^[A-Z0-9_]{4,20}$/
const MOST_CODES = 20
const codesOf = shared((app) => promoCodes(app).index(({ owner_id }) => owner_id))

/** No screen makes them: the team does, and for tests "/test/partner". */
export function appoint(app: Service, { programme, agent }: { programme?: ProgrammeRecord; agent?: AgentPowers }) {
  if (programme) programmes(app).put(programme)
  if (agent) agents(app).put(agent)
}

/**
 * The agent's half of the cabinet. The month is the one still running, so `expected` comes from
 * the income so far and moves until the month turns; `pending` repeats the same figure.
 */
function agentFor(app: Service, { id, pool, p2p_pool }: AgentPowers): AgentRecord {
  const month = monthOf(app.clock.now())
  const { branch } = earningsOf(app, id)
  const income = branchIncome(app, id, month)
  const expected = dueOf(branch, income) / MILLION
  return {
    pool,
    p2p_pool,
    expected,
    month: monthName(month),
    last: branch.last,
    p2p_from_partners: earnedThroughPartners(app, id) / MILLION,
    earned: branch.earned / MILLION,
    pending: expected,
    ggr: income.ggr / MILLION,
    carry: branch.carry / MILLION,
    partners: branchOf(app)(id).map(({ id, casino_pct, p2p_pct, by_admin }) => ({
      id,
      casino_pct,
      p2p_pct,
      by_admin,
      username: app.accounts.users.get(id)?.username ?? "",
      invited: friendsOf(app, id).length,
      ggr: friendsIncome(app, id, month) / MILLION,
    })),
  }
}

function cabinetFor(app: Service, user: UserRecord, origin: string): ReferralCabinet {
  const agent = agents(app).get(user.id)
  const branch = branches(app).get(user.id)
  // `agent_id` is 0 for a partner whose agent has let them go, so `my_agent` needs an account
  // found under it, while the percentages below come from the branch itself and are shown either
  // way.
  const mine = branch && app.accounts.users.get(branch.agent_id)
  // One entry for each login, undefined where no code was used. It is gathered once and counted
  // for each code: ["AB12", undefined, "AB12"] gives "AB12" a `registered` of 2.
  const came = [...app.accounts.logins.values()].map(({ id }) => inviterOf(app, id).promo)
  return {
    promo: codesOf(app)(user.id).map(({ id, label, off }) => ({
      code: id,
      label,
      active: !off,
      link: `${origin}/casino?ref=${id}`,
      registered: came.filter((code) => code === id).length,
    })),
    agent: agent && agentFor(app, agent),
    rates: { ordinary: RULES.casino.ref_pct },
    my_agent: mine && { username: mine.username },
    casino_pct: branch?.casino_pct,
    p2p_pct: branch?.p2p_pct,
  }
}

export function referralFor(app: Service, user: UserRecord, origin: string): CasinoReferral {
  // Seeding comes before both reads, so that what it stores is already in this reply.
  seedTeam(app, user)
  return { ...figuresFor(app, user, origin), cabinet: cabinetFor(app, user, origin) }
}

/** 0 to `most`; what is no number is refused. */
function shareIn(value: unknown, most: number): number {
  // Written as a negated range because NaN fails both comparisons and is refused that way. With
  // `most` 40, both 0 and 40 pass, 40.5 and the text "40" do not.
  if (typeof value !== "number" || !(value >= 0 && value <= most)) throw badInput(`Доля — от 0 до ${most}`)
  return value
}

export function partners(app: Service) {
  const { http, clock, accounts, state } = app
  const paid = state.table<{ id: "month"; month: string }>("casino_paid_month")
  const terms = traderTerms(app)
  // The former function has to be kept before it is replaced: calling `terms.sharesOf` from inside
  // the new one would never end.
  const ordinary = terms.sharesOf
  terms.sharesOf = (inviterId) => traderSharesOf(app, inviterId) ?? ordinary(inviterId)

  clock.everySecond(() => {
    const month = monthOf(clock.now())
    const running = paid.get("month")?.month
    if (running === month) return
    // Noted before the payments, so the next tick finds the month unchanged and can't pay it
    // twice, even if a payment throws.
    paid.put({ id: "month", month })
    // On the very first run no month has been noted, so there is nothing to close. Later, a change
    // from "2026-03" to "2026-04" pays for "2026-03".
    if (!running) return
    payInviters(app, running)
    payPartners(app, running)
  })

  http.post("/api/ref/attach", ({ user, body }): AttachReply => {
    const login = accounts.logins.get(user.id)
    if (!login || !mayNameInviter(app, user)) throw new Failure(409, "Указать пригласившего уже нельзя", "REF_CLOSED")
    // Codes go before names: a text that is both counts as the code.
    const promo = findPromo(app, textOf(body.ref, "@имя", 33))
    const inviter = promo ? accounts.users.get(promo.owner_id ?? 0) : accounts.byUsername(nameOf(body.ref))
    // A code may have no owner and is still accepted without an inviter. One that is switched off
    // is refused although it is found.
    if (promo?.off || (!promo && !inviter)) throw notFound("Такого @имени или промокода нет")
    if (inviter?.is_bot) throw badInput("Бот не может пригласить")
    if (inviter === user) throw badInput("Себя указать нельзя")
    // Two people can't be each other's inviters.
    if (inviter && inviterOf(app, inviter.id).inviter === user) throw badInput("Этого человека пригласили вы")
    accounts.logins.put({ ...login, ref: promo?.id ?? inviter!.username })
    if (!promo) return { handle: inviter!.username }
    // A stored player record no longer looks at the login's `ref`, as `playerOf` derives the code
    // only when there is no record. So the code is written there too.
    changePlayer(app, user.id, { promo: promo.id })
    return { promo: promo.id }
  })

  http.get("/api/referral/me", ({ user, origin }) => cabinetFor(app, user, origin))

  http.post("/api/referral/promo", ({ user, origin, body }) => {
    const code = String(body.code ?? "").toUpperCase()
    const label = textOf(body.label, "заметку", 60, false)
    if (!CODE.test(code)) throw badInput("Промокод: 4–20 знаков, латинские буквы, цифры и _")
    // Since attaching looks for codes first, a code spelled like somebody else's name would catch
    // those who type that name. One's own name is allowed.
    const holder = accounts.byUsername(code.toLowerCase())
    if (findPromo(app, code) || (holder && holder !== user)) throw new Failure(409, "Этот промокод уже занят", "TAKEN")
    // Switched-off codes don't count, so with 20 active ones switching one off makes room for
    // another.
    if (codesOf(app)(user.id).filter(({ off }) => !off).length >= MOST_CODES)
      throw badInput(`Не больше ${MOST_CODES} промокодов сразу`)
    promoCodes(app).put({ id: code, owner_id: user.id, label: label || undefined })
    return cabinetFor(app, user, origin)
  })

  http.delete("/api/referral/promo/:code", ({ user, origin, params }) => {
    const promo = promoCodes(app).get(params.code!)
    if (promo?.owner_id !== user.id) throw notFound("Такого промокода нет")
    // Marked, not removed: the code still shows how many came with it, and nobody can register it
    // anew.
    promoCodes(app).put({ ...promo, off: true })
    return cabinetFor(app, user, origin)
  })

  const powersOf = ({ id }: UserRecord) => {
    const agent = agents(app).get(id)
    if (!agent) throw new Failure(403, "Это может только агент")
    return agent
  }

  http.post("/api/referral/partners", ({ user, origin, body }) => {
    const { pool, p2p_pool } = powersOf(user)
    // An agent can't give away more than their own pools; both shares are checked before anything
    // is stored.
    const shares = { casino_pct: shareIn(body.casino, pool), p2p_pct: shareIn(body.p2p, p2p_pool) }
    const partner = accounts.byUsername(nameOf(body.user))
    if (!partner || partner.is_bot) throw notFound("Такого человека нет — он должен быть уже зарегистрирован")
    if (partner === user) throw badInput("Себя добавить нельзя")
    const known = branches(app).get(partner.id)
    // The agent's own partner passes, so the same route also changes the shares. A partner left
    // with agent 0 is refused, as 0 is not this agent's id.
    if ((known && known.agent_id !== user.id) || agents(app).get(partner.id))
      throw new Failure(
        409,
        known?.by_admin ? "Этого партнёра назначил администратор" : "Это партнёр другого агента",
        "TAKEN",
      )
    // `known` is spread first, so its other fields, such as `by_admin`, survive while the new
    // shares replace the old.
    const branch: BranchRecord = { ...known, id: partner.id, agent_id: user.id, ...shares }
    branches(app).put(branch)
    const terms = `вам ${shares.casino_pct}% дохода казино с ваших игроков и ${shares.p2p_pct}% с оборота ваших P2P-трейдеров`
    tellPerson(app, partner.id, `@${user.username} — ваш агент: ${terms}.`)
    return cabinetFor(app, user, origin)
  })

  http.delete("/api/referral/partners/:id", ({ user, origin, params }) => {
    // Only a branch of this very agent is touched; for any other id the reply is simply the
    // unchanged cabinet.
    const branch = branches(app).get(Number(params.id))
    // A partner who is removed already is no error: the press may be a repeated one.
    const own = branch?.agent_id === user.id ? branch : undefined
    // Whom the team has appointed stays a partner without an agent.
    if (own?.by_admin) branches(app).put({ ...own, agent_id: 0 })
    else if (own) branches(app).remove(own.id)
    return cabinetFor(app, user, origin)
  })

  http.get("/api/partners/me", ({ user }): PartnerRecord => {
    seedTeam(app, user)
    const partner = programmes(app).get(user.id)
    return partner ? partnerFor(app, partner) : {}
  })

  http.post("/api/partners/bloggers/:id/cpa", ({ user, params, body }): PartnerRecord => {
    const agency = programmes(app).get(user.id)
    const blogger = programmes(app).get(Number(params.id))
    if (!agency || blogger?.agency_id !== user.id) throw notFound("Такого блогера у вас нет")
    // The agency's own rate is the ceiling: with 50 it may set a blogger anything from 0 to 50.
    changeBloggerCpa(app, agency, blogger, shareIn(body.cpa, agency.cpa))
    return partnerFor(app, programmes(app).get(user.id)!)
  })
}
