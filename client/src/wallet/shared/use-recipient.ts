import type { Recipient, ResolveReply } from "@contract/wallet.ts"
import { useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { plainName } from "@/core/base/format.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { api } from "@/core/net/api.ts"

const SHORTEST = 3
const TYPING_MS = 350

/** A field for an @name, and whose it is. With every change the person found before is gone: nobody else gets the money. */
export function useRecipient(initial = "") {
  const [typed, setTyped] = useState(initial)
  const handle = plainName(typed)
  const { data } = useLoad(
    async (signal) => {
      if (handle.length < SHORTEST) return null
      await sleep(TYPING_MS, signal)
      const { user } = await api<ResolveReply>(`/api/vlm/resolve?handle=${encodeURIComponent(handle)}`, { signal })
      return { handle, user }
    },
    [handle],
  )
  const isKnown = data?.handle === handle
  const user: Recipient | null = isKnown ? data.user : null
  const problem = isKnown && !user && "Никого не нашли — проверьте @имя"
  return { typed, setTyped, user, problem }
}
