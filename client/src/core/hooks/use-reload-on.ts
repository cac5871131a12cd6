import type { SocketEvents } from "@contract/events.ts"
import { useContext, useEffect } from "react"
import { listen } from "../base/window-events.ts"
import { AppContext } from "../session/use-app.ts"

export type ReloadEvents = (keyof SocketEvents | (string & {}))[]

/** Loads anew at these socket events, and when the connection is back: what was told meanwhile came to nobody. */
export function useReloadOn(on: ReloadEvents, reload: () => unknown): void {
  const app = useContext(AppContext)
  const events = on.join(" ")
  useEffect(() => {
    if (!app || !events) return
    const again = () => void reload()
    const stops = events.split(" ").map((event) => app.getState().on(event, again))
    stops.push(listen("vm:socket-connect", again))
    return () => {
      for (const stop of stops) stop()
    }
  }, [app, events, reload])
}
