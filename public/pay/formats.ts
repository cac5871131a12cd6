import { formatDuration } from "../../client/src/core/base/format.ts"
import type { PayRequisites } from "../../contract/p2p.ts"
import type { PayOperator } from "../../contract/pay.ts"

/** "29:05" */
export const left = (ms: number) => formatDuration(Math.max(0, Math.floor(ms / 1000)))

export const initial = ({ display_name, username }: PayOperator["user"]) =>
  [...(display_name || username || "?")][0]!.toUpperCase()

/** Where the money has gone, in one line. */
export function destination({ type, bank, details, holder }: PayRequisites): string {
  const way = type === "text" ? bank && `${bank}: ` : type === "sbp" ? `СБП ${bank ?? ""} · ` : "карта "
  return [`${way || ""}${details}`, holder].filter(Boolean).join(" · ")
}

/** Null: it would run as a script of this page. Other schemes than "https:" lead back into apps. */
export function safeLink(address: string | undefined): string | null {
  try {
    const { protocol, href } = new URL(address ?? "")
    return protocol === "javascript:" ? null : href
  } catch {
    return null
  }
}
