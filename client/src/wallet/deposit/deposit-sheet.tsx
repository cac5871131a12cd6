import { Sheet } from "@/core/ui/kit.ts"
import { DepositPanel, type DepositPanelProps } from "./deposit-panel.tsx"

export function DepositSheet({ open = true, onClose, ...rest }: DepositPanelProps) {
  return (
    // `tall` keeps the height: otherwise the sheet would jump up and down with every step.
    <Sheet open={open} onClose={onClose} title="Пополнить" tall>
      <DepositPanel onClose={onClose} {...rest} />
    </Sheet>
  )
}
