import type { ConversationLink } from "@/core/conversation-link.ts"

/** Sends what waits on this device, oldest first. */
export const flushOutbox: ConversationLink["flushOutbox"] = async () => {
  throw new Error("not built yet")
}
