import type { Chat, ChatReply } from "@contract/chat.ts"
import { type ApiOptions, api } from "@/core/net/api.ts"
import { useAppStore } from "@/core/session/use-app.ts"

/** Sends a change of the group and shows what the service has made of it. `way`: what follows the group's address. */
export function useChangeGroup({ id }: Chat) {
  const app = useAppStore()
  return async (way: string, options: ApiOptions): Promise<Chat | undefined> =>
    (await app.getState().showAnswer(api<Partial<ChatReply>>(`/api/groups/${id}${way}`, options))).chat
}
