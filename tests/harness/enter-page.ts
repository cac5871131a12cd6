import { startSession } from "@/account/shared/session-guard.ts"
import { type LoadedConversation, setConversationLoader } from "@/core/chats/conversation-loader.ts"

// What a page runs for a moment, to be somebody's when the client starts in it.

declare global {
  interface Window {
    startSession: typeof startSession
  }
}
window.startSession = startSession
// Nobody is here to answer whether another account's unsent messages may go.
setConversationLoader(async () => ({ hasUnsent: async () => false }) as unknown as LoadedConversation)
