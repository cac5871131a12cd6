import type { CasinoGame, CasinoSummary } from "@contract/casino.ts"
import type { ConfirmQuestion } from "@/core/ui/dialogs.tsx"
import { COIN, fmtVlm, lackingOf } from "@/wallet/shared/money.ts"
import { isSlot } from "./games.ts"

export type PlayMode = "real" | "bonus"
/** Leads to the slots, to play there with one's own money or with the bonus. */
export type ChooseSlot = (purse: PlayMode) => void

/** What a press on a game leads to. */
export interface PlayVerdict {
  /** The game opens, if the question is answered with yes. */
  open?: PlayMode
  ask?: ConfirmQuestion
  say?: string
  /** So much is missing on the main balance. */
  need?: number
}

const LEAST_STAKE = 0.2

function playReal({ min_bet }: CasinoGame, balance: number): PlayVerdict {
  const least = Number(min_bet) > 0 ? Number(min_bet) : LEAST_STAKE
  const missing = lackingOf(least, balance)
  return missing > 0 ? { need: missing } : { open: "real" }
}

/** `onBonus`: the person plays with the bonus, not with their own money. */
export function decidePlay(
  game: CasinoGame,
  { balance, bank, bonus: state }: Pick<CasinoSummary, "balance" | "bank" | "bonus">,
  games: CasinoGame[],
  onBonus: boolean,
): PlayVerdict {
  if (bank.paused) return { say: "Игры на паузе — попробуйте чуть позже" }
  const bonus = state?.bonus
  if (!onBonus || !bonus) return playReal(game, balance)
  if (!isSlot(game)) {
    const say = "С бонусного баланса играют только в слоты — эта игра откроется на основном балансе"
    return { ...playReal(game, balance), say }
  }
  const { spins_left, game_id, spin_value } = bonus
  if (spins_left > 0 && game_id && game_id !== game.id) {
    const bound = games.find(({ id }) => id === game_id)
    return { say: `Фриспины — только в «${bound?.title ?? "другой игре"}»: там их и крутите` }
  }
  if (spins_left > 0 && !game_id) {
    const text = `Все ${spins_left} фриспинов по ${fmtVlm(spin_value)} ${COIN} будут только в этом слоте — после первого спина сменить слот нельзя.`
    return { open: "bonus", ask: { title: `Фриспины в «${game.title}»?`, text, confirmLabel: "Крутить здесь" } }
  }
  const least = Math.max(Number(bonus.min_stake) || 0, Number(game.min_bet) || 0)
  if (!(spins_left > 0) && lackingOf(least, bonus.balance) > 0) {
    return {
      say: `На бонусном балансе ${fmtVlm(bonus.balance)} — меньше минимальной ставки этой игры (${fmtVlm(least)}). Выберите другой слот или играйте на основном балансе`,
    }
  }
  return { open: "bonus" }
}
