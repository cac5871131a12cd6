import type { P2POverview } from "@contract/p2p.ts"
import { useEffect } from "react"
import { listen } from "@/core/base/window-events.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import type { ReloadEvents } from "@/core/hooks/use-reload-on.ts"
import { api } from "@/core/net/api.ts"

interface Options {
  on?: ReloadEvents
  /** Milliseconds between loads. */
  every?: number
}

let asked: Promise<P2POverview> | undefined

/** Several who ask in the same moment get one answer. Asked later, it may have more to tell. */
function askOverview(): Promise<P2POverview> {
  if (!asked) {
    asked = api<P2POverview>("/api/p2p")
    setTimeout(() => {
      asked = undefined
    })
  }
  return asked
}

/** All that the person does on the exchange. Every caller has a copy of its own. */
export function useOverview({ on = ["p2p:order", "p2p:message"], every }: Options = {}) {
  const load = useLoad(askOverview, [], { on, every })
  const { reload } = load
  useEffect(() => listen("vm:p2p-listing", () => void reload()), [reload])
  return load
}
