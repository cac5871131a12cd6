import { desktopFocused, isDesktop } from "../base/platform.ts"
import { listen } from "../base/window-events.ts"
import type { SocketActions } from "../chats/app-store.ts"

export const isForeground = () => (isDesktop ? desktopFocused() : !document.hidden)

/** Tells the server whether the person looks at the app, until the returned function is called. */
export function reportPresence(emit: SocketActions["emit"]): () => void {
  const report = (front: boolean) => emit("presence:fg", front)
  const look = () => report(isForeground())
  let timer: ReturnType<typeof setTimeout> | undefined
  const lookSoon = () => {
    // The shell moves the focus only after the event.
    clearTimeout(timer)
    timer = setTimeout(look)
  }

  look()
  document.addEventListener("visibilitychange", look)
  const stopState = listen("app:state", ({ isActive }) => report(isActive))
  if (isDesktop) for (const event of ["focus", "blur"]) window.addEventListener(event, lookSoon)
  return () => {
    clearTimeout(timer)
    document.removeEventListener("visibilitychange", look)
    stopState()
    for (const event of ["focus", "blur"]) window.removeEventListener(event, lookSoon)
    report(false)
  }
}
