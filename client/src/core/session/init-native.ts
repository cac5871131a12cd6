import { isNative, runtimePlatform } from "../base/platform.ts"

/** Ties the page to the phone shell; in any other host it does nothing. */
export async function initNative(): Promise<void> {
  if (!isNative) return
  document.documentElement.classList.add("native", `native-${runtimePlatform}`)
  try {
    const { startShell } = await import("./native-start.ts")
    await startShell()
  } catch (error) {
    console.warn("native init failed", error)
  }
}
