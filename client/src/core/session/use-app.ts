import { createContext, useContext } from "react"
import { useStore } from "zustand"
import { useShallow } from "zustand/react/shallow"
import type { AppContextValue, AppStore } from "../chats/app-store.ts"

export const AppContext = createContext<AppStore | null>(null)

/** Redraws only when what `select` returns changes, compared shallowly. */
export function useApp<T>(select: (app: AppContextValue) => T): T {
  return useStore(useAppStore(), useShallow(select))
}

/** For handlers that read the state of the moment instead of redrawing with it. */
export function useAppStore(): AppStore {
  const store = useContext(AppContext)
  if (!store) throw new Error("useApp outside the signed-in tree")
  return store
}
