/** By the currency of the price. The service refuses less. */
export const LEAST_PRICE = { VLM: 1, RUB: 10 }
