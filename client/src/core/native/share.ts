import { isAndroidNative } from "../base/platform.ts"
import { plugin } from "./plugin.ts"

interface Shared {
  title: string
  text: string
}

export const canShare = (): boolean => isAndroidNative || typeof navigator.share === "function"

/** Null: there is no such sheet here, and the caller copies the text. */
export async function shareText({
  title = "",
  text,
}: Partial<Shared> & Pick<Shared, "text">): Promise<"shared" | "closed" | null> {
  const shell = plugin<{ share(what: Shared): Promise<void> }>("SystemShare", "android")
  if (shell) {
    try {
      await shell.share({ title, text })
      return "shared"
    } catch {
      // The browser's own sheet is next.
    }
  }
  try {
    await navigator.share({ title, text })
    return "shared"
  } catch (error) {
    return (error as Error).name === "AbortError" ? "closed" : null
  }
}
