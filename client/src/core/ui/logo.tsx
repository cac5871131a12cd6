import { APP_NAME } from "../base/config.ts"
import mark from "./logo.svg"

/** The mark alone; it stands on dark and on light ground. */
export function Logo({ size = 32, className }: { size?: number; className?: string }) {
  return <img className={className} src={mark} width={size} height={size} alt={APP_NAME} draggable={false} />
}
