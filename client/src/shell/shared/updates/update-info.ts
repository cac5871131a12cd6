import type { AppVersionInfo } from "@contract/app-version.ts"
import { useStore } from "zustand"
import { createStore } from "zustand/vanilla"
import { api } from "@/core/net/api.ts"

interface Known {
  /** Empty where versions have none. */
  name: string
  notes: string[]
  /** The version that runs now. */
  installedName: string
}

/** The browser has the new version and waits for a word. */
export interface WebUpdate extends Known {
  web: true
  desktop?: undefined
  code: number
}

/** The Windows shell downloads by itself. */
export interface DesktopUpdate extends Known {
  desktop: true
  web?: undefined
  code?: undefined
  state: "ready" | "downloading"
  /** How much is downloaded, 0 to 100. */
  percent?: number
}

export interface AndroidUpdate extends AppVersionInfo {
  web?: undefined
  desktop?: undefined
  /** Build number of the version that runs now. */
  installed: number
  installedName: string
}

/** A newer version of this client, in the way that its host takes it. */
export type UpdateInfo = WebUpdate | DesktopUpdate | AndroidUpdate

const offer = createStore<UpdateInfo | null>(() => null)

export const getUpdateInfo = offer.getState
export const setUpdateInfo = (update: UpdateInfo | null) => offer.setState(update, true)
/** What is offered now; null: nothing. */
export const useAppUpdate = () => useStore(offer)

export const askVersion = () => api<AppVersionInfo>("/api/app/version")

/** For a check that came to no end: it must not pass for "nothing new". */
export const unreachable = () => new Error("Сервер обновлений недоступен, попробуйте позже")
