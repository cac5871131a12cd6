import type { Chat } from "@contract/chat.ts"
import { createStore, type StoreApi } from "zustand/vanilla"

/** "voice" joins a group's voice room without ringing anybody. */
export type StartCall = (chat: Chat, type: "audio" | "video" | "voice") => void

/** What the shell knows of the calls; written by whoever runs the call engines. */
export interface CallState {
  /** Any call, also one that rings in a group without a sound. */
  busy: boolean
  /** A call to be shown above the app lock: one to one, an ad hoc group, or a group call past its ringing-in. */
  overLock: boolean
  start?: StartCall
  joinLink?: (token: string) => void
  /** The group call engine's value, for the open chat. */
  group?: unknown
}

export type CallLink = StoreApi<CallState>

export const createCallLink = (): CallLink => createStore<CallState>(() => ({ busy: false, overLock: false }))
