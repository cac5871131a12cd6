import type { ResolvedUserReply, User } from "@contract/user.ts"
import { plainName } from "@/core/base/format.ts"
import type { WindowEvents } from "@/core/base/window-events.ts"
import { openedFromOutside } from "@/core/chats/looking.ts"
import { api } from "@/core/net/api.ts"
import { askConfirm } from "@/core/ui/kit.ts"
import { shownName } from "@/core/ui/person.ts"
import type { Navigation } from "./navigation.ts"
import type { ShellParts } from "./shell-parts.ts"

const sameName = ({ username }: { username?: string | null }, handle: string) => username?.toLowerCase() === handle

/** Whoever carries exactly this name, found by search or, hidden from it, by the name itself. */
const lookups: ((handle: string) => Promise<User | undefined>)[] = [
  async (handle) => {
    const found = await api<{ bots?: User[]; users?: User[] }>(`/api/search?q=${encodeURIComponent(handle)}`)
    return [...(found.bots ?? []), ...(found.users ?? [])].find((user) => sameName(user, handle))
  },
  async (handle) => {
    const { user } = await api<ResolvedUserReply>(`/api/users/resolve?username=${encodeURIComponent(handle)}`)
    return user?.is_bot ? undefined : user
  },
]

/** True until the person goes somewhere else. */
function stays(place: Navigation): () => boolean {
  const { tab, chatId } = place.getState()
  return () => place.getState().tab === tab && place.getState().chatId === chatId
}

/** The bot hears "/start" as soon as the chat is there, and so learns who came. */
const askToBegin = (bot: User) =>
  askConfirm({
    title: "Начать чат с ботом?",
    text: `${shownName(bot)} (@${bot.username}) узнает, что вы пришли.`,
    confirmLabel: "Начать",
    isUnasked: true,
  })

type Asked = WindowEvents["vm:open-handle"]

/** Opens whoever or whatever carries the name: a known chat, a person or bot, else a channel or group to join. */
export async function openByHandle(asked: Asked, { app, place, toast }: ShellParts): Promise<void> {
  const { handle: written, outside } = typeof asked === "object" ? asked : { handle: asked, outside: false }
  const handle = plainName(String(written ?? "")).toLowerCase()
  if (!handle) return
  const { user, chats, createDirect } = app.getState()
  if (sameName(user, handle)) {
    toast("Это ваш контакт — им можно поделиться в Настройках", "info")
    return
  }
  const known = chats.find((chat) => sameName(chat, handle))
  const open = (chatId: number) => {
    if (outside) openedFromOutside(chatId)
    place.openChat(chatId)
  }
  if (known) return open(known.id)

  const wanted = stays(place)
  for (const lookup of lookups) {
    try {
      const found = await lookup(handle)
      if (!wanted()) return
      if (!found) continue
      if (outside && found.is_bot && !(await askToBegin(found))) return
      const chat = await createDirect(found)
      if (wanted()) open(chat.id)
      return
    } catch (error) {
      console.warn("[open]", error)
    }
  }
  if (!wanted()) return
  // The sheet tells by itself when there is nothing of that name.
  place.setState({ join: { username: handle } })
}
