export const PREMIUM_TERMS = [
  { months: 1, label: "" },
  { months: 3, label: "−10%" },
  { months: 12, label: "−20%" },
]

/** Longer terms cost less a month. */
export function premiumPrice(monthPrice: number, months: number): number {
  const share = months >= 12 ? 0.8 : months >= 3 ? 0.9 : 1
  return Math.round(monthPrice * months * share * 100) / 100
}
