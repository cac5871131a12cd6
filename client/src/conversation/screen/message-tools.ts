import { createStore, type StoreApi } from "zustand/vanilla"
import type { Point } from "../render/message-row.tsx"
import type { ChatMessage } from "../shared/message.ts"
import type { OpenScreen } from "./open-screen.ts"

export interface ToolsState {
  /** A search through older messages that runs. */
  walk: { label: string; loaded: number; stop: () => void } | null
}

/** What can be done with single messages of the open chat. */
export interface MessageTools extends StoreApi<ToolsState> {
  openMenu(message: ChatMessage, press: MouseEvent): void
  react(message: ChatMessage, emoji: string, at?: Point): void
  /** Shows a message wherever it is: older history is loaded until it is there. */
  findMessage(id: number): Promise<void>
}

export function createMessageTools(_screen: Omit<OpenScreen, "tools">): MessageTools {
  const store = createStore<ToolsState>(() => ({ walk: null }))
  return { ...store, openMenu() {}, react() {}, async findMessage() {} }
}
