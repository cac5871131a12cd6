/*
 * Splits a player's money into the three rows that the wallet page lists: main balance, bonus
 * balance and free spin winnings. The rows keep a fixed order, which the tests index into.
 */
import type { CasinoBonusState } from "@contract/casino.ts"
import { fmtVlm } from "@/wallet/shared/money.ts"
import { wholePercent } from "../status/levels.ts"

interface Part {
  label: string
  /** Null as long as it isn't known. */
  sum: number | null
  note: string
}

/** Where the money lies: at hand, or still to be played for. */
export function partsOf(balance: number | null, state: CasinoBonusState | null | undefined): Part[] {
  const { bonus, aside } = state ?? {}
  const isWelcome = bonus?.source === "welcome"
  // A welcome bonus of 12 shows as 0 here and as 12 in the free spins row, so it isn't counted
  // twice.
  const own = isWelcome ? null : bonus
  // Undefined is still loading and gives null; a null state gives 0.
  const known = (sum: number) => (state === undefined ? null : sum)
  return [
    { label: "Реальные", sum: balance, note: "на основном балансе" },
    {
      label: "Бонусные",
      sum: known(own?.balance ?? 0),
      note: own ? `отыграно ${fmtVlm(own.wagered)} из ${fmtVlm(own.wager_need)}` : "отдельный баланс казино",
    },
    {
      label: "Выигрыш фриспинов",
      sum: known(aside ? aside.won : isWelcome ? bonus.balance : 0),
      note: aside
        ? `придёт после отыгрыша · ${aside.need > 0 ? wholePercent(aside.done / aside.need) : 0}%`
        : isWelcome
          ? `идут фриспины · осталось ${bonus.spins_left}`
          : "ждёт в бонусах",
    },
  ]
}
