import { Icon, type IconName } from "@/core/ui/icon.tsx"
import css from "./wallet.module.css"

/** "waiting": not done yet, or gone wrong. */
export type TxTone = "in" | "out" | "waiting"

export function TxIcon({ name, tone }: { name: IconName; tone: TxTone }) {
  return (
    <span className={`${css.tx} ${css[tone]}`}>
      <Icon name={name} size={20} />
    </span>
  )
}
