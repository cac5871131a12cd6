/** GET "/api/ref/claim": the inviter whose link was opened on a phone like this one. */
export interface ReferralClaimReply {
  ref?: string | null
}

/** GET "/api/ref/promo/<code>": the welcome wheel that a promo code opens in the casino. */
export interface PromoReply {
  code: string
  wheel: {
    /** Largest bonus. */
    top: number
    /** Most free spins. */
    spins_top: number
    /** How long after the registration it can be turned. */
    days: number
  }
}
