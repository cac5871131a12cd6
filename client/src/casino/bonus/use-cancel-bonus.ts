import type { CasinoBonusState } from "@contract/casino.ts"
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, useToast } from "@/core/ui/kit.ts"

const hasBonus = ({ bonus, aside, queued = [] }: CasinoBonusState, id: number) =>
  [bonus, aside, ...queued].some((open) => open?.id === id)

/** Gives a bonus up, after a question. `lost`: what goes with it. */
export function useCancelBonus(state: CasinoBonusState, onChanged: () => void) {
  const toast = useToast()
  const once = useOneEffect()
  const [refused, setRefused] = useState<number>()
  const isGone = refused !== undefined && !hasBonus(state, refused)
  // Told also when the answer was lost: the person would press again, and refuse the bonus that has taken its place.
  useEffect(() => {
    if (!isGone) return
    setRefused(undefined)
    toast("Бонус закрыт", "success")
  }, [isGone, toast])

  const [cancelBonus] = useAction(async (id: number, lost = "Бонусный баланс и фриспины пропадут.") => {
    const isSure = await askConfirm({
      title: "Отказаться от бонуса?",
      text: `${lost} Ваш основной баланс это не затронет. Второй раз этот бонус не даётся.`,
      confirmLabel: "Отказаться",
      danger: true,
    })
    if (!isSure) return
    setRefused(id)
    await once(id, (idemKey) => api("/api/casino/bonus/cancel", { method: "POST", body: { id }, idemKey }))
    onChanged()
  })
  return cancelBonus
}
