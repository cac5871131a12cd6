import { raise } from "@/core/base/window-events.ts"

/** Opens what an advertisement or a news post leads to; anything it doesn't know does nothing. */
export function openPromoLink(url: string | null | undefined): void {
  const [, kind, name] = /^(product:|@)(.+)$/.exec(url ?? "") ?? []
  if (kind === "@") raise("vm:open-handle", name!)
  else if (kind) raise("vm:open-product", name!)
  else if (/^https:\/\//i.test(url ?? "")) window.open(url!, "_blank", "noopener,noreferrer")
}
