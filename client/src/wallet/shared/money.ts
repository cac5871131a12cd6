/** The label of the app's currency. */
export const COIN = "USDT VLM"

export const fmtVlm = (amount: number, digits = 2) => amount.toLocaleString("ru-RU", { maximumFractionDigits: digits })
export const fmtCoin = (amount: number) => `${fmtVlm(amount)} ${COIN}`
