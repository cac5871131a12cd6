import { useEffect, useState } from "react"
import { sleep } from "@/core/base/async.ts"
import { plainName } from "@/core/base/format.ts"
import { screenKey } from "@/core/base/screen-key.ts"
import { getBase, reprobeBases } from "@/core/net/mirrors.ts"

const agent = navigator.userAgent
export const onIphone =
  /iphone|ipad|ipod/i.test(agent) || (navigator.platform === "MacIntel" && navigator.maxTouchPoints > 1)
export const onAndroid = /android/i.test(agent)
export const onWindows = /windows nt/i.test(agent)

export const APK_DOWNLOAD_PATH = "/download/vellomirk.apk"
export const WINDOWS_DOWNLOAD_PATH = "/download/win/Vellomirk-Setup.exe"

export const apkUrl = () => getBase() + APK_DOWNLOAD_PATH

/** The same app, with the inviter's name written into it. */
export const apkReferralUrl = (base: string, inviter: string) =>
  `${base}/api/ref/apk/${encodeURIComponent(plainName(inviter).toLowerCase())}?s=${encodeURIComponent(screenKey())}`

const RETRY_MS = 3000

/** Undefined while it is being asked: a lost request tells nothing, and is made again. */
export function useAvailable(path: string): boolean | undefined {
  const [available, setAvailable] = useState<boolean>()
  useEffect(() => {
    const stop = new AbortController()
    const { signal } = stop
    const ask = (): Promise<void> =>
      fetch(getBase() + path, { method: "HEAD", signal }).then(
        ({ ok }) => setAvailable(ok),
        () => sleep(RETRY_MS, signal).then(ask),
      )
    ask().catch(() => {})
    return () => stop.abort()
  }, [path])
  return available
}

export const useApkAvailable = () => useAvailable(APK_DOWNLOAD_PATH)

/** An installer is large: it comes from a mirror that answers now. */
export async function download(path: string): Promise<void> {
  const base = await reprobeBases().catch(getBase)
  location.href = base + path
}
export const downloadAndroidApk = () => download(APK_DOWNLOAD_PATH)
export const downloadWindowsApp = () => download(WINDOWS_DOWNLOAD_PATH)
