import type { ChatFolder, FoldersReply } from "@contract/folders.ts"
import { useStore } from "zustand"
import { createStore } from "zustand/vanilla"
import { runSerial } from "@/core/base/async.ts"
import { readJson, writeKey } from "@/core/base/storage.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import type { SocketActions } from "@/core/chats/app-store.ts"
import { api } from "@/core/net/api.ts"

const NONE: readonly ChatFolder[] = []

/** Whose folders they are, and they themselves. */
const store = createStore<{ userId: number; folders: readonly ChatFolder[] }>(() => ({ userId: 0, folders: NONE }))
onAccountWipe(() => store.setState(store.getInitialState()))

export const useFolders = (): readonly ChatFolder[] => useStore(store, ({ folders }) => folders)

const keyOf = (userId: number) => `vm_folders:${userId}`

function show(userId: number, { folders }: Partial<FoldersReply>): void {
  // Another account may have signed in since it was asked for.
  if (userId !== store.getState().userId) return
  const list = Array.isArray(folders) ? folders : NONE
  store.setState({ folders: list })
  writeKey(keyOf(userId), JSON.stringify(list))
}

const load = () => api<FoldersReply>("/api/folders")

/** Shows the person's folders, and what their other devices make of them; returns the end of it. */
export function initFolders(userId: number, on: SocketActions["on"]): () => void {
  if (userId !== store.getState().userId) {
    const kept = readJson<ChatFolder[]>(keyOf(userId))
    store.setState({ userId, folders: Array.isArray(kept) ? kept : NONE })
  }
  return on("folders", (reply) => show(userId, reply))
}

/** For every new connection: nobody tells later what other devices changed while there was none. */
export const refreshFolders = (userId: number): Promise<void> =>
  load().then(
    (reply) => show(userId, reply),
    () => {},
  )

const inTurn = runSerial()

/**
 * The service takes the whole list. What this device knows may be old: each change is made on the list of the moment,
 * one after another, or it would take away the folders that another device has made.
 */
export const saveFolders = (change: (folders: ChatFolder[]) => ChatFolder[]): Promise<void> =>
  inTurn(async () => {
    const { userId } = store.getState()
    const { folders } = await load()
    // The folders must not become those of another account that has signed in meanwhile.
    if (userId !== store.getState().userId) return
    const reply = await api<FoldersReply>("/api/folders", { method: "PUT", body: { folders: change(folders) } })
    show(userId, reply)
  })
