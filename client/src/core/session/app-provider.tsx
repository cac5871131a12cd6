import { type ReactNode, useEffect, useRef, useState } from "react"
import { raise } from "../base/window-events.ts"
import { createSessionStore } from "./session-store.ts"
import { AppContext } from "./use-app.ts"

interface Props {
  children: ReactNode
  /** Called once, when the session ends from inside; the reason is a text for the sign-in screen. */
  onLoggedOut: (reason?: string) => void
}

export function AppProvider({ children, onLoggedOut }: Props) {
  const leave = useRef(onLoggedOut)
  leave.current = onLoggedOut
  const [store] = useState(() => createSessionStore({ onLoggedOut: (reason) => leave.current(reason) }))
  useEffect(() => {
    store.start()
    return () => {
      // A refused refresh ends the session without asking the store: a call would go on with no screen.
      raise("vm:session-over")
      store.stop()
    }
  }, [store])
  return <AppContext value={store}>{children}</AppContext>
}
