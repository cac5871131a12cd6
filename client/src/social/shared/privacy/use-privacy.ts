import type { PrivacyReply } from "@contract/privacy.ts"
import { useRef, useState } from "react"
import { latest, runSerial } from "@/core/base/async.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"
import { useToast } from "@/core/ui/kit.ts"

export type Privacy = ReturnType<typeof usePrivacy>

/** The person's settings of privacy and notifications, one copy for all who show them. */
export function usePrivacy() {
  const { data, setData } = useLoad((signal) => api<PrivacyReply>("/api/privacy", { signal }), [])
  const toast = useToast()
  const [{ inTurn, begin }] = useState(() => ({ inTurn: runSerial(), begin: latest() }))
  /** As the server has it. */
  const kept = useRef<PrivacyReply>(undefined)
  return {
    data,
    /**
     * Shows at once and goes back when it fails; returns whether it is kept. A time is changed at every digit: the next
     * change doesn't wait for the last answer.
     */
    async save(change: PrivacyReply): Promise<boolean> {
      const isLatest = begin()
      kept.current ??= data
      setData((old) => ({ ...old, ...change }))
      try {
        await inTurn(() => api("/api/privacy", { method: "PATCH", body: change }))
        kept.current = { ...kept.current, ...change }
        return true
      } catch (error) {
        tellFailure(toast, error)
        if (isLatest()) setData(kept.current ?? {})
        return false
      }
    },
    /** What the server has changed in another way. */
    take(next: (old: PrivacyReply) => PrivacyReply): void {
      if (kept.current) kept.current = next(kept.current)
      setData((old = {}) => next(old))
    },
  }
}
