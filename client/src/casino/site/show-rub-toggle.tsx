import { Segments } from "@/core/ui/kit.ts"
import { COIN } from "@/wallet/shared/money.ts"
import { useShowRub } from "@/wallet/shared/use-wallet.ts"

const CURRENCIES = [
  { key: "coin", label: COIN },
  { key: "rub", label: "₽" },
] as const

/** `rub`: roubles for one USDT; without a rate there is nothing to choose. */
export function ShowRubToggle({ rub }: { rub: number | null }) {
  const [inRub, setInRub] = useShowRub()
  if (!rub) return null
  return (
    <Segments
      label="Показывать в"
      choices={CURRENCIES}
      value={inRub ? "rub" : "coin"}
      onChange={(key) => setInRub(key === "rub")}
    />
  )
}
