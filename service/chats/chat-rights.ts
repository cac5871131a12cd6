import type { ServerTime } from "../../contract/common.ts"
import type { ChatRecord, MemberRecord, MessageRecord } from "./chat-records.ts"

export const ADMIN_RIGHTS = ["info", "delete", "ban", "invite", "pin"] as const
export const MEMBER_PERMS = ["send", "media", "add", "pin", "info", "calls"] as const
export type AdminRight = (typeof ADMIN_RIGHTS)[number]
type MemberPerm = (typeof MEMBER_PERMS)[number]

export const isAdmin = (member: MemberRecord) => member.role !== "member"

/** An administrator's right; outside groups every administrator has all of them. */
export function hasRight(chat: ChatRecord, member: MemberRecord, right: AdminRight): boolean {
  return isAdmin(member) && (chat.type !== "group" || member.rights?.[right] !== false)
}

/** Only groups restrict their members. An administrator without a right keeps it while plain members have it. */
export function may(chat: ChatRecord, member: MemberRecord, perm: MemberPerm): boolean {
  if (chat.type !== "group") return true
  const right = ADMIN_RIGHTS.find((known) => known === perm)
  if (isAdmin(member) && (!right || hasRight(chat, member, right))) return true
  return chat.perms?.[perm] !== false
}

/** Posts of an 18+ channel can be for sale. Whoever hasn't paid gets neither their words nor their file, on any way. */
export function isLocked({ channel }: ChatRecord, member: MemberRecord, post: MessageRecord, now: ServerTime): boolean {
  if (!channel?.adult || isAdmin(member) || post.type === "system") return false
  const { access } = post.meta
  if (access?.price) return !post.unlocked_by?.includes(member.user_id)
  return (channel.closed || access?.subs === true) && !((member.sub_until ?? "") > now)
}
