import type { CallHandle } from "@/calls/shared/call-handle.ts"
import type { AppStore } from "@/core/chats/app-store.ts"
import type { ShowToast } from "@/core/ui/toasts.tsx"
import type { Navigation } from "./navigation.ts"

/** What a request from outside needs to open something. Fixed for the shell's life. */
export interface ShellParts {
  app: AppStore
  place: Navigation
  calls: CallHandle
  toast: ShowToast
}
