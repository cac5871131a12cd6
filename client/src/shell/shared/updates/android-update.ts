import { ask, hear, plugin, tell } from "@/core/native/plugin.ts"
import { apiBases, getBase } from "@/core/net/mirrors.ts"
import {
  type AndroidUpdate,
  askVersion,
  getUpdateInfo,
  setUpdateInfo,
  type UpdateInfo,
  unreachable,
} from "./update-info.ts"

interface AppUpdatePlugin {
  info(): Promise<{ versionCode?: number; versionName?: string; canInstall?: boolean }>
  downloadAndInstall(from: { urls: string[]; versionCode: number }): Promise<void>
  openInstallSettings(): Promise<void>
}

const appUpdate = () => plugin<AppUpdatePlugin>("AppUpdate", "android")

/** Where the package lies, the mirror of the moment first. */
function apkUrls({ apk, code }: AndroidUpdate): string[] {
  const origins = new Set([getBase(), ...apiBases].filter(Boolean))
  return [...origins].map((origin) => `${origin}${apk || "/download/vellomirk.apk"}?v=${code}`)
}

/** On an iPhone the store updates the app. */
export async function checkInPhone(): Promise<UpdateInfo | null> {
  const shell = appUpdate()
  if (!shell) return null
  try {
    const [version, { versionCode = 0, versionName = "" }] = await Promise.all([askVersion(), shell.info()])
    const newer = version.code > versionCode
    setUpdateInfo(newer ? { ...version, installed: versionCode, installedName: versionName } : null)
  } catch {
    if (!getUpdateInfo()) throw unreachable()
  }
  return getUpdateInfo()
}

/** Whether the system lets this app install packages; undefined when it doesn't tell. */
export const mayInstall = () => ask(async () => (await appUpdate()?.info())?.canInstall, undefined)

export const openInstallSettings = () => tell(() => appUpdate()?.openInstallSettings())

/** Settled once the system's installer is open. */
export async function downloadUpdate(update: AndroidUpdate, onPercent: (percent: number) => void): Promise<void> {
  const shell = appUpdate()
  const stop = hear<{ percent?: number }>(shell, "progress", ({ percent = 0 }) => onPercent(Math.round(percent)))
  try {
    await shell?.downloadAndInstall({ urls: apkUrls(update), versionCode: update.code })
  } finally {
    stop()
  }
}
