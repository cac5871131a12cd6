// Private windows and full disks make storage throw; what is kept here is never worth a crash.

export function readKey(key: string, store: Storage | undefined = globalThis.localStorage): string | null {
  try {
    return store?.getItem(key) ?? null
  } catch {
    return null
  }
}

/** Null removes the key. Answers whether the value is stored. */
export function writeKey(
  key: string,
  value: string | null,
  store: Storage | undefined = globalThis.localStorage,
): boolean {
  try {
    if (value === null) store?.removeItem(key)
    else store?.setItem(key, value)
    return store !== undefined
  } catch {
    return false
  }
}

export function readJson<T>(key: string): T | null {
  try {
    return JSON.parse(readKey(key) ?? "null") as T | null
  } catch {
    return null
  }
}
