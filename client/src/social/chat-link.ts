import type { Chat } from "@contract/chat.ts"
import { SITE_ORIGIN } from "@/core/base/config.ts"

/** The public address of a group or channel. */
export function chatLink({ type, username, invite_code }: Chat): string | null {
  if (type !== "group" && type !== "channel") return null
  if (username) return `${SITE_ORIGIN}/c/${username}`
  return invite_code ? `${SITE_ORIGIN}/join/${invite_code}` : null
}
