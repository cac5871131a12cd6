/*
 * Waits until the latest probe has settled, then posts its results with a platform name if there
 * are results and an access token.
 */
import { isNative, isStandalone } from "../base/platform.ts"
import { api } from "./api.ts"
import { getLastProbe } from "./mirrors.ts"
import { getAccessToken } from "./session.ts"

function platform(agent = navigator.userAgent): string {
  if (agent.includes("Electron/")) return "windows"
  if (/android/i.test(agent)) return isNative ? "android" : "android-web"
  if (/iPhone|iPad/.test(agent)) return "ios"
  return isStandalone ? "pwa" : "web"
}

/** Tells the server once how the mirrors answered the latest probe. */
export async function reportNetProbe(): Promise<void> {
  const probe = await getLastProbe()
  if (!probe?.results.length || probe.reported || !getAccessToken()) return
  // Set before the request, so a call made meanwhile sends nothing, and a failed report isn't
  // repeated.
  probe.reported = true
  const body = { results: probe.results, platform: platform() }
  await api("/api/net/report", { method: "POST", body, retry: false }).catch(() => {})
}
