import type { User } from "@contract/user.ts"
import { APP_NAME, SITE_ORIGIN } from "@/core/base/config.ts"
import type { IconName } from "@/core/ui/icon.tsx"

/** Opens a chat with the person; whoever lacks the app first sees where to get it. */
const contactLink = ({ username }: Pick<User, "username">) => `${SITE_ORIGIN}/@${username}`

export interface Invitation {
  link: string
  /** Everything but the link, for messengers that take it apart. */
  around: string
  whole: string
}

export function invitationOf(user: Pick<User, "username">): Invitation {
  const link = contactLink(user)
  const greeting = `Привет! Я в ${APP_NAME} — это мессенджер без номера телефона, переписка шифруется. Напиши мне:`
  const tail = `Если приложения ещё нет, по ссылке его можно скачать или открыть в браузере. Найти меня можно и в поиске: @${user.username}`
  return { link, around: `${greeting}\n${tail}`, whole: `${greeting}\n${link}\n${tail}` }
}

interface InviteTarget {
  label: string
  icon: IconName
  href: string
}

const PHONE = /iPhone|iPad|iPod|Android/

/** Where the invitation can go at one tap. */
export function inviteTargets({ link, around, whole }: Invitation, agent: string, inShell: boolean): InviteTarget[] {
  const text = encodeURIComponent(whole)
  const telegram = `https://t.me/share/url?url=${encodeURIComponent(link)}&text=${encodeURIComponent(around)}`
  const targets: InviteTarget[] = [
    { label: "Telegram", icon: "telegram", href: telegram },
    { label: "WhatsApp", icon: "whatsapp", href: `https://wa.me/?text=${text}` },
  ]
  if (inShell || PHONE.test(agent)) {
    // Apple's phones take the text only behind "&".
    const start = /iPhone|iPad|iPod/.test(agent) ? "&" : "?"
    targets.push({ label: "SMS", icon: "chat", href: `sms:${start}body=${text}` })
  }
  return targets
}
