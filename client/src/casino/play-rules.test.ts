/*
 * Checks `decidePlay` for a paused bank, for play with one's own money, and for the bonus with its
 * free spins. Each case goes through `decide`, which fills in a summary around the few values that
 * matter to it.
 */
import type { CasinoBonus, CasinoGame } from "@contract/casino.ts"
import { expect, test } from "vitest"
import { decidePlay } from "./play-rules.ts"

const slot: CasinoGame = { id: "dragon", title: "Дракон", category: "slot", min_bet: 0.5 }
const table: CasinoGame = { id: "dice", title: "Dice", category: "table", min_bet: 0.1 }

/**
 * A bonus given here is active and also the purse in use, since `onBonus` is true whenever there
 * is one. The list of games holds only the slot, so any other id is unknown.
 */
const decide = (
  game: CasinoGame,
  { balance = 100, paused = false, bonus }: { balance?: number; paused?: boolean; bonus?: Partial<CasinoBonus> },
) => {
  const full = bonus && ({ status: "active", balance: 0, spins_left: 0, min_stake: 0.2, ...bonus } as CasinoBonus)
  return decidePlay(game, { balance, bank: { paused }, bonus: { bonus: full } }, [slot], full !== undefined)
}

test("own money opens a game as soon as it suffices for one stake", () => {
  // Without a price, or with 0, the least stake is 0.2: a balance of 0.15 lacks 0.05, and one of
  // 0.195 lacks 0.005, which is rounded up to 0.01.
  const unpriced = { id: "x", title: "X" }
  expect([
    decide(unpriced, { balance: 0.15 }),
    decide({ ...unpriced, min_bet: 0 }, { balance: 0.195 }),
    decide(unpriced, { balance: 0.2 }),
    decide(table, { balance: 0.1 }),
    decide(slot, { balance: 0.3 }),
  ]).toEqual([{ need: 0.05 }, { need: 0.01 }, { open: "real" }, { open: "real" }, { need: 0.2 }])
  // The pause wins, though the balance of 100 would suffice.
  expect(decide(slot, { paused: true })).toEqual({ say: expect.stringContaining("паузе") })
})

test("the bonus plays in slots only, its free spins in one", () => {
  expect(decide(table, { bonus: { balance: 5 } })).toEqual({
    open: "real",
    say: expect.stringContaining("только в слоты"),
  })
  expect(decide(table, { balance: 0, bonus: { balance: 5 } })).toEqual({ need: 0.1, say: expect.any(String) })
  // 0.4 covers the bonus's own minimum of 0.2 but not the slot's 0.5, and the larger of the two
  // counts.
  expect(decide(slot, { bonus: { balance: 0.4 } })).toEqual({ say: expect.stringContaining("(0,5)") })
  expect(decide(slot, { bonus: { balance: 0.5 } })).toEqual({ open: "bonus" })

  const spins = { spins_left: 3, spin_value: 0.2 }
  // Opens with a bonus balance of 0, because free spins skip the check of the stake.
  expect(decide(slot, { bonus: { ...spins, game_id: "dragon" } })).toEqual({ open: "bonus" })
  expect(decide({ ...slot, id: "x" }, { bonus: { ...spins, game_id: "dragon" } }).say).toContain("«Дракон»")
  expect(decide(slot, { bonus: { ...spins, game_id: "gone" } }).say).toContain("«другой игре»")
  // Spins without a `game_id` aren't bound yet, so the player is asked before this slot takes them
  // all.
  const { open, ask } = decide(slot, { bonus: spins })
  expect([open, ask?.title, ask?.text]).toEqual(["bonus", "Фриспины в «Дракон»?", expect.stringContaining("Все 3")])
})
