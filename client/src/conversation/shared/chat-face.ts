import type { Chat } from "@contract/chat.ts"
import type { Face } from "@/core/ui/person.ts"

/** What stands for a chat beside its name. */
export function chatFace({ saved, type, name, avatar, official, peer }: Chat): Face {
  if (saved) return { display_name: "Сейф", saved }
  if (type === "group" || type === "channel") return { display_name: name, avatar, official }
  return peer ?? { display_name: name, is_bot: type === "bot" }
}
