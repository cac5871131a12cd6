/*
 * Creates a group first and then, if a photo was chosen, uploads it with a second request. Only
 * the first step can reject; a failed upload ends in a toast and still returns the group.
 */
import type { Chat, ChatReply } from "@contract/chat.ts"
import type { User } from "@contract/user.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import { putChat } from "@/core/chats/chat-list.ts"
import { api } from "@/core/net/api.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"

/** Once the group exists, a photo that doesn't arrive is no reason to fail: trying again would make a second group. */
export async function createGroupWithPhoto(
  app: AppStore,
  toast: ShowToast,
  { name, members, photo }: { name: string; members: User[]; photo: File | null },
): Promise<Chat> {
  const { createGroup, setChats } = app.getState()
  // Stands outside the try, so that a failure here reaches the caller: there is no group yet.
  const chat = await createGroup(name, members)
  if (!photo) return chat
  const formData = new FormData()
  formData.set("avatar", photo)
  try {
    const reply = await api<ChatReply>(`/api/groups/${chat.id}`, { method: "PATCH", formData })
    setChats((chats) => putChat(chats, reply.chat))
    // Fields from the reply win, so the caller gets the chat with its photo.
    return { ...chat, ...reply.chat }
  } catch (error) {
    const reason = (error as Error).message
    toast(`Группа создана, но фото не загрузилось (${reason}) — поставьте его в настройках группы`, "error", 6000)
    return chat
  }
}
