import { isDesktop, isNative } from "@/core/base/platform.ts"
import { checkInPhone } from "./android-update.ts"
import { checkInBrowser } from "./browser-update.ts"
import { checkInDesktop } from "./desktop-update.ts"

/** The newer version to offer; null when there is none. Fails when nobody could tell. */
export function checkForUpdate() {
  if (isDesktop) return checkInDesktop()
  return isNative ? checkInPhone() : checkInBrowser()
}
