import type { ChatMessage } from "@/conversation/shared/message.ts"

/** A message as the list holds it: Anna's, when nothing else is told. */
export const chatMessage = (more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 50,
  chat_id: 7,
  sender_id: 2,
  sender: { id: 2, username: "anna", display_name: "Анна" },
  type: "e2e",
  content: "",
  meta: {},
  created_at: "2025-01-01 10:00:00",
  reads: [],
  reactions: [],
  payload: { t: "text", text: "Привет" },
  ...more,
})
