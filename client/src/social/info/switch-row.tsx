/*
 * Draws a titled row with a switch that shows a choice at once and is disabled until `keep` has
 * ended; afterwards it shows `isOn` again.
 */
import type { IconName } from "@/core/ui/icon.tsx"
import { Row, Toggle } from "@/core/ui/kit.ts"
import { useChosen } from "./use-chosen.ts"

interface Props {
  icon?: IconName
  title: string
  sub?: string
  isOn: boolean
  /** Has to bring the new `isOn`. */
  keep: (on: boolean) => Promise<unknown>
}

export function SwitchRow({ icon, title, sub, isOn, keep }: Props) {
  const [shown, choose, busy] = useChosen(isOn, keep)
  return (
    <Row icon={icon} title={title} sub={sub} right={<Toggle checked={shown} disabled={busy} onChange={choose} />} />
  )
}
