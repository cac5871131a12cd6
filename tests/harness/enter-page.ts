import { startSession } from "@/account/shared/session-guard.ts"

// What a page runs for a moment, to be somebody's when the client starts in it.

declare global {
  interface Window {
    startSession: typeof startSession
  }
}
window.startSession = startSession
