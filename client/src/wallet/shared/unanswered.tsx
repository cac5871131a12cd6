import { useTick } from "@/core/hooks/use-tick.ts"
import { isUnanswered } from "./pay.ts"

const EVERY_MS = 10_000

/** Tells whoever reads "no connection", and may have less money already, what another press does. */
export function Unanswered({ path, body }: { path: string; body: object }) {
  // The note is true for some minutes only: drawn again, it goes by itself.
  useTick(true, EVERY_MS)
  if (!isUnanswered(path, body)) return null
  return (
    <p className="notice" role="status">
      Связь прервалась, и платёж мог уже пройти. Нажмите ещё раз: дважды он не спишется.
    </p>
  )
}
