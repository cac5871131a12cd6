/*
 * Keeps the id of the document to show, set by the "vm:open-legal" event or by a tab, and holds a
 * sheet open over the screen until it is null again.
 */
import { useEffect, useState } from "react"
import { listen } from "@/core/base/window-events.ts"
import { Sheet } from "@/core/ui/kit.ts"
import { LegalDoc } from "./legal-doc.tsx"

/** Shows the casino's documents over whatever screen asks for them. */
export function LegalHost({ onSupport }: { onSupport?: () => void }) {
  const [id, setId] = useState<string | null>(null)
  useEffect(() => listen("vm:open-legal", (wanted) => setId(wanted || "terms")), [])
  const close = () => setId(null)
  // Stays undefined without a handler, so `LegalDoc` leaves out its support button.
  const askSupport =
    onSupport &&
    (() => {
      close()
      onSupport()
    })
  return (
    <Sheet open={id !== null} tall title="Документы казино" onClose={close}>
      {id !== null && <LegalDoc id={id} onTab={setId} onSupport={askSupport} />}
    </Sheet>
  )
}
