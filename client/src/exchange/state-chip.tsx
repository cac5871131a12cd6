import type { P2PStatus } from "@contract/p2p.ts"
import { cls } from "@/core/ui/cls.ts"
import { stateLabel } from "./order-texts.ts"

export function StateChip({ status }: { status: P2PStatus }) {
  const { label, color } = stateLabel(status)
  return <span className={cls("chip", color)}>{label}</span>
}
