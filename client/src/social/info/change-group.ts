import type { Chat, ChatReply } from "@contract/chat.ts"
import { useReplaceChat } from "@/conversation/shared/chat-rights.ts"
import { type ApiOptions, api } from "@/core/net/api.ts"

/** Sends a change of the group and shows what the service has made of it. `way`: what follows the group's address. */
export function useChangeGroup({ id }: Chat) {
  const replace = useReplaceChat()
  return async (way: string, options: ApiOptions): Promise<Chat | undefined> => {
    const { chat } = await api<Partial<ChatReply>>(`/api/groups/${id}${way}`, options)
    replace(chat)
    return chat
  }
}
