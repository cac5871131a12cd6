import type { AdForecast, AdPlace, AdsConfig } from "@contract/ads.ts"
import { fmtCoin, lackingOf, readSum } from "@/wallet/shared/money.ts"

export const priceOf = ({ place_min, min_cpm }: AdsConfig, place: AdPlace) => place_min[place] || min_cpm

/** Showings a day. */
export const volumeOf = (forecast: AdForecast | undefined, place: AdPlace): number => {
  const { views, people } = forecast?.places[place] ?? {}
  return views ?? people ?? 0
}

interface Choice {
  places: AdPlace[]
  speed: number
  /** As typed. */
  budget: string
  /** Null as long as the wallet isn't loaded. */
  balance: number | null
}

/** What the budget buys. */
export function planOf({ places, speed, budget: typed, balance }: Choice, cfg: AdsConfig, forecast?: AdForecast) {
  const budget = readSum(typed) ?? 0
  const prices = places.map((place) => priceOf(cfg, place) * speed)
  const volumes = places.map((place) => volumeOf(forecast, place))
  const perDay = volumes.reduce((sum, volume) => sum + volume, 0)
  const cpm = prices.reduce(
    (sum, price, index) => sum + price * (perDay > 0 ? volumes[index]! / perDay : 1 / places.length),
    0,
  )
  // Rounding must not cost a view: in floating point, what divides evenly may come out a little too low.
  const views = cpm > 0 ? Math.floor((budget * 1000) / cpm + 0.000001) : 0
  return {
    budget,
    perDay,
    /** For 1000 views in each of the places. */
    price: prices.reduce((sum, price) => sum + price, 0),
    cpm,
    views,
    days: perDay > 0 ? Math.max(1, Math.round(views / perDay)) : null,
    clicks: [Math.round(views * 0.005), Math.round(views * 0.015)] as const,
    least: Math.max(cfg.min_budget, places.length ? Math.min(...prices) : 0),
    lacking: balance === null ? 0 : lackingOf(budget, balance),
  }
}

export type Plan = ReturnType<typeof planOf>

export function budgetFault({ budget, least }: Plan, { min_budget }: AdsConfig): string {
  if (budget >= least) return ""
  return `Минимум — ${fmtCoin(least)}${least > min_budget ? " (это 1000 просмотров при выбранной скорости)" : ""}`
}
