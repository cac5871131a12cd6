import type { DealReply, EscrowDeal } from "@contract/deals.ts"
import { useRef, useState } from "react"
import { runSerial } from "@/core/base/async.ts"
import { tellFailure } from "@/core/hooks/use-action.ts"
import { api } from "@/core/net/api.ts"
import { useToast } from "@/core/ui/kit.ts"
import css from "./deal.module.css"

interface Props {
  deal: EscrowDeal
  canTick: boolean
  onReply: (reply: Partial<DealReply>) => void
}

/** The whole list goes out with every tick. */
export function DealChecklist({ deal, canTick, onReply }: Props) {
  const { id, checklist } = deal
  const toast = useToast()
  const [inLine] = useState(runSerial)
  /** As the person has ticked it, until the service has the last of it: a second tick begins from there. */
  const [wanted, setWanted] = useState<boolean[] | null>(null)
  const newest = useRef(wanted)
  const done = wanted ?? checklist.map((item) => item.done)

  const tick = async (at: number, on: boolean) => {
    const next = (newest.current ?? done).with(at, on)
    newest.current = next
    setWanted(next)
    try {
      const send = () => api<DealReply>(`/api/deals/${id}/checklist`, { method: "POST", body: { done: next } })
      onReply(await inLine(send))
    } catch (error) {
      tellFailure(toast, error)
    }
    if (newest.current !== next) return
    newest.current = null
    setWanted(null)
  }
  return (
    <section>
      <h4 className="section-h">Чек-лист приёмки</h4>
      <ul className={`list ${css.checklist}`}>
        {checklist.map(({ text }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the items stay as they were agreed
          <li key={index}>
            <label>
              <input
                type="checkbox"
                checked={done[index] ?? false}
                disabled={!canTick}
                onChange={({ target }) => void tick(index, target.checked)}
              />
              {text}
            </label>
          </li>
        ))}
      </ul>
    </section>
  )
}
