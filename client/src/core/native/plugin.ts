import { Capacitor, registerPlugin } from "@capacitor/core"
import { isNative, runtimePlatform } from "../base/platform.ts"

export interface PluginEvents {
  addListener(event: string, handler: (payload: never) => void): Promise<{ remove(): Promise<void> }>
}

const handles = new Map<string, unknown>()

/**
 * The shell's plugin of that name; null in any other host, on another platform, or when this shell lacks it.
 * Never return a handle from an async function: it answers every name, `then` too, and the await would not end.
 */
export function plugin<T extends object>(name: string, platform = runtimePlatform): (T & PluginEvents) | null {
  if (!isNative || platform !== runtimePlatform || !Capacitor.isPluginAvailable(name)) return null
  if (!handles.has(name)) handles.set(name, registerPlugin(name))
  return handles.get(name) as T & PluginEvents
}

/** The answer of a call to the shell; `nothing` when there is none or it fails: no caller can mend a plugin. */
export async function ask<T, N>(call: () => Promise<T> | undefined, nothing: N): Promise<T | N> {
  try {
    return (await call()) ?? nothing
  } catch {
    return nothing
  }
}

/** Calls a plugin for its effect only. */
export const tell = async (call: () => Promise<unknown> | undefined): Promise<void> => void (await ask(call, null))

/** The remover may be called before the shell has confirmed the listener. */
export function hear<T>(handle: PluginEvents | null, event: string, handler: (payload: T) => void): () => void {
  if (!handle) return () => {}
  let wanted = true
  const listener = handle.addListener(event, (payload: T | null | undefined) => {
    if (!wanted) return
    try {
      handler(payload ?? ({} as T))
    } catch (error) {
      console.warn(`[${event}]`, error)
    }
  })
  listener.catch(() => {})
  return () => {
    wanted = false
    void tell(async () => (await listener).remove())
  }
}
