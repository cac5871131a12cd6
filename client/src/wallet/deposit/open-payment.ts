/** Outside the app: a phone hands the link to the bank or to the wallet. */
export const openPayment = (link: string) => void window.open(link, "_system", "noopener,noreferrer")
