/** Roubles for one USDT. */
export const RUB_PER_USDT = 83.4
