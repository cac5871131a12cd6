import type { Chat, ChatRole } from "@contract/chat.ts"
import { pluralRu } from "@/core/base/format.ts"

interface RightRow {
  id: string
  label: string
  hint: string
}

/** Rights of a group's administrators. */
export const ADMIN_RIGHTS: readonly RightRow[] = [
  {
    id: "info",
    label: "Менять информацию",
    hint: "Название, описание, фото, права участников, медленный режим",
  },
  { id: "delete", label: "Удалять чужие сообщения", hint: "" },
  { id: "ban", label: "Удалять участников", hint: "" },
  { id: "invite", label: "Ссылка и заявки", hint: "Пригласительная ссылка и приём заявок на вступление" },
  { id: "pin", label: "Закреплять сообщения", hint: "" },
]

/** What plain members of a group may do. */
export const MEMBER_PERMS: readonly RightRow[] = [
  {
    id: "send",
    label: "Писать сообщения",
    hint: "Выключите — и группа станет «только для объявлений»: пишут администраторы",
  },
  { id: "media", label: "Фото, видео, файлы и голосовые", hint: "" },
  { id: "add", label: "Добавлять участников", hint: "" },
  { id: "pin", label: "Закреплять сообщения", hint: "" },
  { id: "info", label: "Менять название, описание и фото", hint: "" },
  {
    id: "calls",
    label: "Начинать групповые звонки",
    hint: "К уже идущему звонку присоединиться может каждый",
  },
]

export const ROLE_LABELS: Partial<Record<ChatRole, string>> = { owner: "владелец", admin: "админ" }
/** Everybody else comes after them. */
export const ROLE_ORDER: Partial<Record<ChatRole, number>> = { owner: 0, admin: 1 }

/** `label` also completes "раз в …". */
export const SLOW_MODE_STEPS: readonly { seconds: number; label: string }[] = [
  { seconds: 0, label: "Выключен" },
  { seconds: 10, label: "10 секунд" },
  { seconds: 30, label: "30 секунд" },
  { seconds: 60, label: "1 минуту" },
  { seconds: 300, label: "5 минут" },
  { seconds: 900, label: "15 минут" },
  { seconds: 3600, label: "1 час" },
]

/** They carry plain messages and have no key. */
export const isBotOrChannel = ({ type }: Pick<Chat, "type">) => type === "bot" || type === "channel"

/** Whether something can be forwarded into it. */
export const takesMessages = ({ type, can_post, blocked, blocked_by, peer }: Chat) =>
  !blocked && !blocked_by && (type !== "channel" || can_post) && !(type === "bot" && peer?.username === "vellomirk")

type Rights = Pick<Chat, "type" | "my_role" | "my_rights" | "perms">

export const isChatAdmin = (chat: Pick<Chat, "my_role">) => chat.my_role === "owner" || chat.my_role === "admin"

export const hasAdminRight = (chat: Rights, right: string) =>
  isChatAdmin(chat) && (chat.type !== "group" || chat.my_rights?.[right] !== false)

/** An administrator without a right of their own still has it when plain members do. */
export function canInChat(chat: Rights, permission: string): boolean {
  if (chat.type !== "group") return true
  const isRight = ADMIN_RIGHTS.some(({ id }) => id === permission)
  if (isChatAdmin(chat) && (!isRight || hasAdminRight(chat, permission))) return true
  return chat.perms?.[permission] !== false
}

export const isMutedChat = (chat: Pick<Chat, "muted" | "notify_mode">) =>
  Boolean(chat.muted) || chat.notify_mode === "mentions"

export const memberCountText = (n: number) => pluralRu(n, "участник", "участника", "участников")
export const subscriberCountText = (n: number) => pluralRu(n, "подписчик", "подписчика", "подписчиков")

/** What plain members may do, in one line. */
export function permsSummary({ perms = {} }: Pick<Chat, "perms">): string {
  if (perms.send === false) return "Пишут только администраторы"
  const limited = ["media", "add", "pin", "calls"].filter((id) => perms[id] === false).length
  if (limited > 0) return `Ограничено: ${limited}`
  return perms.info
    ? "Участникам можно всё, даже менять название и фото"
    : "Как обычно: название и фото меняют администраторы"
}
