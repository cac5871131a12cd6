import type { DealReply } from "@contract/deals.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"

/** Sends what the person does with the deal; true when the service has done it. */
export type DealAct = (path: string, body?: object) => Promise<boolean>

export function useDealAct(
  onReply: (reply: Partial<DealReply>) => Promise<void>,
  reload: () => Promise<void>,
): [act: DealAct, busy: boolean] {
  const once = useOneEffect()
  return useAction(async (path: string, body?: object) => {
    try {
      const request = (idemKey: string) => api<Partial<DealReply>>(path, { method: "POST", body, idemKey })
      await onReply(await once([path, body], request))
    } catch (failure) {
      // After a failure, too: it may have been done all the same, or the other side was quicker.
      void reload()
      throw failure
    }
  })
}
