import type { SocketActions } from "@/core/chats/app-store.ts"

// What the shell runs of rooms that this client doesn't have yet. A room that lands takes its place here.

/** Keeps the person's chat folders current; answers the end of it. */
export const initFolders =
  (_userId: number, _on: SocketActions["on"]): (() => void) =>
  () => {}

/** New items of the P2P exchange: the badge of the wallet tab. */
export const useP2pNew = (): number => 0
