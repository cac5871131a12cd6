import { useEffect, useState } from "react"
import { listen, raise } from "@/core/base/window-events.ts"
import { fmtVlm, fromMillionths, lackingOf, millionths } from "../shared/money.ts"
import { useWallet } from "../shared/use-wallet.ts"
import { DepositSheet } from "./deposit-sheet.tsx"

export interface NeedFundsProps {
  /** What is missing, and what it was for. */
  request: { need?: number; amount?: number }
  onClose: () => void
}

/**
 * Offers to top up by what a refused payment lacked. The key resets it for another payment, but not for the same one
 * pressed again.
 */
export function NeedFundsHost({ request, onClose }: NeedFundsProps) {
  const { need = 0, amount = 0 } = request
  return <Prompt key={`${need} ${fmtVlm(amount)}`} need={need} onClose={onClose} />
}

function Prompt({ need, onClose }: { need: number; onClose: () => void }) {
  const { wallet, err, reload } = useWallet()
  useEffect(() => listen("vm:need-vlm", () => void reload()), [reload])
  const balance = wallet ? (wallet.balances.VLM ?? 0) : null
  const [before, setBefore] = useState<number | null>(null)
  if (before === null && balance !== null) setBefore(balance)
  // Money that arrives while this is open lowers what is missing.
  const target = fromMillionths(millionths(need) + millionths(before))
  return (
    <DepositSheet
      open
      wallet={wallet}
      walletError={err}
      onRetry={reload}
      need={need && lackingOf(target, balance ?? 0)}
      onClose={onClose}
      onRub={(p2p) => raise("vm:open-wallet", { p2p })}
    />
  )
}
