/** The label of the app's currency. */
export const COIN = "USDT VLM"

type Amount = number | string | null | undefined

const MILLION = 1_000_000

const inRussian = (amount: Amount, options: Intl.NumberFormatOptions) =>
  (Number(amount) || 0).toLocaleString("ru-RU", options)

export const fmtVlm = (amount: Amount, digits = 2) => inRussian(amount, { maximumFractionDigits: digits })
export const fmtCoin = (amount: Amount, digits = 2) => `${fmtVlm(amount, digits)} ${COIN}`
/** Whole roubles. */
export const fmtRub = (amount: Amount) => `${fmtVlm(Math.round(Number(amount) || 0), 0)} ₽`

/** For what somebody has to pay: kopecks are shown where there are any. */
export function fmtRubExact(amount: Amount): string {
  const digits = Math.round((Number(amount) || 0) * 100) % 100 ? 2 : 0
  return `${inRussian(amount, { minimumFractionDigits: digits, maximumFractionDigits: digits })} ₽`
}

/** In roubles when the person wants them and a rate is known. */
export const fmtMoney = (amount: Amount, rubPerUsdt: number | null | undefined, inRub: boolean, digits = 2) =>
  inRub && rubPerUsdt ? fmtRub((Number(amount) || 0) * rubPerUsdt) : fmtCoin(amount, digits)

/** "VLM" is the app's currency, "USDT" the real one. */
export const unitOf = (asset: string | null | undefined) => (asset === "USDT" ? "USDT" : COIN)

/**
 * Whole millionths, as the service counts: sums are added and compared in them. With plain numbers 0.1 + 0.2 is more
 * than 0.3, and a balance that just suffices is refused.
 */
export const millionths = (amount: Amount) => Math.floor((Number(amount) || 0) * MILLION + 0.001)
export const fromMillionths = (sum: number) => sum / MILLION

/** Whole cents, never too little: half a cent that is missing must not read "0". */
export const upToCents = (sum: Amount) => Math.ceil(millionths(sum) / 10_000) / 100

/** How much of a price the balance doesn't hold, in whole cents; 0 when it suffices. */
export const lackingOf = (price: Amount, balance: Amount) =>
  upToCents(fromMillionths(Math.max(0, millionths(price) - millionths(balance))))

/** Cut, not rounded: never more than there is. */
export function cutSum(amount: Amount, digits: number): number {
  const step = 10 ** (6 - digits)
  return (Math.floor(millionths(amount) / step) * step) / MILLION
}

/** What a field for sums keeps of what was typed: digits and their point, with no more decimals than can be paid. */
export function typedSum(text: string, digits = 6): string {
  const kept = text.replace(/[^\d.,]/g, "")
  const [whole = "", decimals, ...more] = kept.split(/[.,]/)
  // "12.345,67" is no sum: cut short, it would be another one.
  return decimals === undefined || more.length > 0 ? kept : kept.slice(0, whole.length + 1 + digits)
}

/** "12,5" is 12.5, nothing is 0; null for what is no sum. */
export function readSum(text: string): number | null {
  const sum = Number(text.replace(/\s/g, "").replace(",", "."))
  return Number.isFinite(sum) && sum >= 0 ? sum : null
}
