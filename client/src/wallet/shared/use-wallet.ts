export interface WalletState {
  balances: Record<string, number>
}

const NO_WALLET = { wallet: null as WalletState | null, reload: () => {} }
export const useWallet = () => NO_WALLET
