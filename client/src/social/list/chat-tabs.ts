import type { Chat } from "@contract/chat.ts"
import type { ChatFolder } from "@contract/folders.ts"
import { isMutedChat } from "@/conversation/shared/chat-rights.ts"
import { plainName } from "@/core/base/format.ts"

/** Chats that belong to a service of their own appear nowhere in the list. */
export const isListed = (chat: Chat) => !chat.owner_service

interface ChatFilter {
  id: string
  label: string
  test: (chat: Chat) => boolean
}

export interface ChatTab extends ChatFilter {
  /** The user's own folder; none for the built-in tabs. */
  own?: ChatFolder
  /** How many chats it holds. */
  n: number
  /** How many of them have news that aren't muted. */
  unread: number
}

const CHAT_FILTERS: readonly ChatFilter[] = [
  { id: "all", label: "Все", test: () => true },
  { id: "unread", label: "Непрочитанные", test: ({ unread = 0 }) => unread > 0 },
  { id: "direct", label: "Личные", test: ({ type, saved }) => type === "direct" && !saved },
  { id: "group", label: "Группы", test: ({ type }) => type === "group" },
  { id: "channel", label: "Каналы", test: ({ type }) => type === "channel" },
  { id: "bot", label: "Боты", test: ({ type }) => type === "bot" },
]

/** The tabs to show over these chats: "all", the user's folders, then the filters that fit any chat. */
export function chatTabs(chats: readonly Chat[], folders: readonly ChatFolder[]): ChatTab[] {
  const inbox = chats.filter((chat) => !chat.archived)
  const count = (filter: ChatFilter, among: readonly Chat[]) => {
    const fitting = among.filter(filter.test)
    return { ...filter, n: fitting.length, unread: fitting.filter((chat) => chat.unread && !isMutedChat(chat)).length }
  }
  const [all, ...filters] = CHAT_FILTERS.map((filter) => count(filter, inbox))
  const own = folders.map((folder) => {
    const ids = new Set(folder.chats)
    return { ...count({ id: `f:${folder.id}`, label: folder.name, test: ({ id }) => ids.has(id) }, chats), own: folder }
  })
  return [all!, ...own, ...filters.filter(({ n }) => n > 0)]
}

/** Folders hold archived chats too; the built-in tabs don't. */
export const chatsOfTab = (chats: readonly Chat[], { own, test }: ChatTab): Chat[] =>
  chats.filter((chat) => (own || !chat.archived) && test(chat))

/** The user's own chats by name or @name, archived ones included. */
export function findChats(chats: readonly Chat[], text: string): Chat[] {
  const query = plainName(text).toLowerCase()
  return chats.filter(({ name, username, peer }) =>
    [name, username, peer?.username].some((value) => value?.toLowerCase().includes(query)),
  )
}
