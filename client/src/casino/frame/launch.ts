/*
 * Opens a provider session for a game, closes it again, and words a pending win. The launch
 * gathers two optional numbers beside the session, a rouble rate in real mode and a stake cap in
 * bonus mode, and launchUrl appends those above zero to the address. For both, 0 stands for
 * "nothing to pass on", so a failed side request leaves the launch intact.
 */
import type { CasinoBonusState, CasinoGame, GameSession } from "@contract/casino.ts"
import type { RatesRecord } from "@contract/wallet.ts"
import { sleep } from "@/core/base/async.ts"
import { readKey } from "@/core/base/storage.ts"
import { api } from "@/core/net/api.ts"
import { isAnswered } from "@/core/net/one-effect.ts"
import { COIN } from "@/wallet/shared/money.ts"

export type FrameMode = "real" | "bonus" | "demo"

const CLOSE_TRIES = 3

/**
 * A rate of 0 means none is known. Without rub_per_usdt the RUB rate is inverted: 0.0125 gives 80.
 */
export const rubRateOf = ({ rub_per_usdt, rates }: RatesRecord): number =>
  rub_per_usdt || (rates?.RUB ? 1 / rates.RUB : 0)

/** The most that may be staked on the bonus. */
export function stakeCapOf({ bonus, terms }: CasinoBonusState): number {
  if (bonus?.status !== "active") return 0
  // While spins are left their value is the cap, after that the max_bet of the terms. Missing or
  // unreadable values become 0.
  return Number(bonus.spins_left > 0 ? bonus.spin_value : terms?.max_bet) || 0
}

/** Tells the game's page what it should show and allow. */
export function launchUrl(url: string, rate: number, cap: number): string {
  const extras = [rate > 0 && `show=RUB&rate=${rate.toFixed(4)}`, cap > 0 && `stake_max=${cap}`].filter(Boolean)
  return url && extras.length > 0 ? `${url}${url.includes("?") ? "&" : "?"}${extras.join("&")}` : url
}

const orNothing = (wanted: boolean, load: () => Promise<number>) => (wanted ? load().catch(() => 0) : 0)

export async function launchGame({ id }: CasinoGame, mode: FrameMode): Promise<GameSession> {
  // A failed launch request rejects the whole call; the other two requests can't.
  const [session, rate, cap] = await Promise.all([
    api<GameSession>("/api/casino/provider/launch", { method: "POST", body: { game_id: id, mode } }),
    orNothing(mode === "real" && readKey("vm_show_rub") === "1", async () =>
      rubRateOf(await api<RatesRecord>("/api/vlm/rates")),
    ),
    orNothing(mode === "bonus", async () => stakeCapOf(await api<CasinoBonusState>("/api/casino/bonus"))),
  ])
  return { ...session, launch_url: launchUrl(session.launch_url, rate, cap) }
}

/** Whether the provider has closed it: what the open round had won is then on the balance. */
export async function closeGame(session_id: number): Promise<boolean> {
  for (let tries = 1; ; tries++) {
    try {
      await api("/api/casino/provider/close", { method: "POST", body: { session_id } })
      return true
    } catch (error) {
      // Gives up on the third failure, or at once on an error that isAnswered accepts; otherwise
      // waits a second.
      if (tries === CLOSE_TRIES || isAnswered(error as object)) return false
      await sleep(1000)
    }
  }
}

export interface PendingWin {
  winMinor: number
  decimals: unknown
  demo: boolean
}

/** "3,45 USDT VLM"; nothing when nothing was won. */
export function pendingText({ winMinor, decimals, demo }: PendingWin, mode: FrameMode): string {
  // Written as a negation so that NaN gives no text either.
  if (!(winMinor > 0)) return ""
  const amount = winMinor / 10 ** (Number(decimals) || 2)
  const unit = demo ? "демо" : mode === "bonus" ? `бонусных ${COIN}` : COIN
  return `${amount.toLocaleString("ru-RU", { maximumFractionDigits: 2 })} ${unit}`
}
