import { Sheet } from "@/core/ui/kit.ts"
import { DepositPanel, type DepositPanelProps } from "./deposit-panel.tsx"

export function DepositSheet({ open = true, onClose, ...rest }: DepositPanelProps) {
  return (
    <Sheet open={open} onClose={onClose} title="Пополнить">
      <DepositPanel onClose={onClose} {...rest} />
    </Sheet>
  )
}
