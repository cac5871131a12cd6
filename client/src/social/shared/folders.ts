import type { SocketActions } from "@/core/chats/app-store.ts"

export interface ChatFolder {
  id: string
  name: string
  /** In the order in which they were added. */
  chats: number[]
}

const NO_FOLDERS: readonly ChatFolder[] = []
export const useFolders = () => NO_FOLDERS

/** Keeps the person's chat folders current; returns the end of it. */
export const initFolders =
  (_userId: number, _on: SocketActions["on"]): (() => void) =>
  () => {}
