import type { ConsentState } from "../../contract/casino.ts"
import { inviterOf } from "../account/invitations.ts"
import type { UserRecord } from "../base/accounts.ts"
import { Failure } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"
import { MILLION } from "../people/balances.ts"

interface PlayerRecord {
  /** The user's id. */
  id: number
  accepted_edition?: string
  /** Others may read the name. */
  public_feed?: boolean
  welcome_taken?: boolean
  /** A partner's code: it opens the wheel in place of the free spins. */
  promo?: string
  wheel_spun?: boolean
  /** Wants the bonus with the next deposit. */
  deposit_asked?: boolean
  deposit_used?: boolean
}

export const players = ({ state }: Service) => state.table<PlayerRecord>("casino_players")

export const playerOf = (app: Service, userId: number): PlayerRecord =>
  players(app).get(userId) ?? { id: userId, promo: inviterOf(app, userId).promo }

export const changePlayer = (app: Service, userId: number, change: Partial<PlayerRecord>) =>
  players(app).put({ ...playerOf(app, userId), ...change })

interface House {
  id: "house"
  paused: boolean
  /** Of the rules that everybody has to accept. */
  edition: string
  /** Millionths. */
  jackpot: number
  /** The month whose rating runs. */
  month?: string
}

export const JACKPOT = 1250 * MILLION
const houses = shared(({ state }) => state.table<House>("casino_house"))

export const houseOf = (app: Service): House =>
  houses(app).get("house") ?? { id: "house", paused: false, edition: "2026-03", jackpot: JACKPOT }
export const changeHouse = (app: Service, change: Partial<House>) => houses(app).put({ ...houseOf(app), ...change })

export function consentOf(app: Service, userId: number): ConsentState {
  const { edition } = houseOf(app)
  const { accepted_edition = null } = playerOf(app, userId)
  return { needed: accepted_edition !== edition, edition, accepted_edition }
}

export function checkAge({ adult }: UserRecord) {
  if (!adult) throw new Failure(403, "Казино — только для тех, кому есть 18 лет", "ADULT_CONFIRM")
}

/** "2026-12" in Moscow, where the casino's months begin. */
export const monthOf = (ms: number) => new Date(ms + 3 * 3600_000).toISOString().slice(0, 7)
export const monthName = (month: string) =>
  new Date(`${month}-01T00:00:00Z`).toLocaleDateString("ru-RU", { month: "long", timeZone: "UTC" })
