import { useEffect } from "react"
import { canBlockScreenshots, setScreenshotsAllowed } from "../native/screen.ts"
import { getLockConfig } from "../vault/lock-config.ts"

/** As long as the component is there; afterwards the person's own setting holds again. */
export function useNoScreenshots(): void {
  useEffect(() => {
    if (!canBlockScreenshots()) return
    void setScreenshotsAllowed(false)
    return () =>
      void getLockConfig().then(
        ({ allowScreenshots }) => setScreenshotsAllowed(allowScreenshots !== false),
        // When the settings can't be read, screenshots stay blocked.
        () => {},
      )
  }, [])
}
