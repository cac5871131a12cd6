// What the settings use of rooms that this client doesn't have yet. Each takes its place here when it lands.

export interface WalletRecord {
  balances: Record<string, number>
}

const NO_WALLET = { wallet: null as WalletRecord | null, reload: () => {} }
export const useWallet = () => NO_WALLET

/** The iPhone shell's own call screen. */
export const callKit: object | null = null

export const noiseSuppressionSupported = () => false
