import type { AppStore } from "./use-app.ts"

export interface SessionStore extends AppStore {
  start(): void
  stop(): void
}

export function createSessionStore(_options: { onLoggedOut: (reason?: string) => void }): SessionStore {
  throw new Error("not built yet")
}
