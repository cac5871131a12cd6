import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm, useToast } from "@/core/ui/kit.ts"

/** Gives a bonus up, after a question. `lost`: what goes with it. */
export function useCancelBonus(onChanged: () => void) {
  const toast = useToast()
  const once = useOneEffect()
  const [cancelBonus] = useAction(async (id: number, lost = "Бонусный баланс и фриспины пропадут.") => {
    const isSure = await askConfirm({
      title: "Отказаться от бонуса?",
      text: `${lost} Ваш основной баланс это не затронет. Второй раз этот бонус не даётся.`,
      confirmLabel: "Отказаться",
      danger: true,
    })
    if (!isSure) return
    await once(id, (idemKey) => api("/api/casino/bonus/cancel", { method: "POST", body: { id }, idemKey }))
    toast("Бонус закрыт", "success")
    onChanged()
  })
  return cancelBonus
}
