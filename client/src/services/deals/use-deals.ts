import type { EscrowSummary } from "@contract/deals.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"

/** The person's deals; the team has those that wait for its decision, too. */
export const useDeals = () =>
  useLoad((signal) => api<EscrowSummary>("/api/vlm/escrow", { signal }), [], {
    on: ["vlm:updated", "escrow:updated"],
  })
