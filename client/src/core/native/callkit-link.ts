import type { api } from "../net/api.ts"

export interface CallKitBridge {
  initCallKit(request: typeof api): Promise<void> | void
}

let loader: (() => Promise<CallKitBridge>) | null = null

/** Set by the boot: core imports no room, and the bridge to the iPhone's call screen belongs to the calls. */
export function setCallKitLoader(load: () => Promise<CallKitBridge>): void {
  loader = load
}

export const loadCallKit = async (): Promise<CallKitBridge | undefined> => loader?.()
