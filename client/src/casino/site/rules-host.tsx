/*
 * Waits for the "vm:open-rules" event and shows the rules sheet, loaded on demand, until it is
 * closed.
 */
import { useEffect, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"

const RulesSheet = lazyScreen(() => import("@/shell/rules-sheet.tsx").then((m) => m.RulesSheet), { overlay: true })

/** Shows the service's rules over whatever page asks for them. */
export function RulesHost() {
  // Null means closed, while an object with a null section means open without a particular
  // section.
  const [request, setRequest] = useState<{ section: string | null } | null>(null)
  useEffect(() => listen("vm:open-rules", (section) => setRequest({ section: section || null })), [])
  return request && <RulesSheet open section={request.section} onClose={() => setRequest(null)} />
}
