import type { P2POverview } from "@contract/p2p.ts"

/** New items of the exchange: the badge of the wallet tab. */
export const useP2pNew = (): number => 0

/** Own deals with something new in them. */
export const countP2pUnread = (_overview: P2POverview) => 0
