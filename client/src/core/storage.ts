// Private windows and full disks make storage throw; what is kept here is never worth a crash.

export function readKey(key: string, store?: Storage): string | null {
  try {
    return (store ?? globalThis.localStorage)?.getItem(key) ?? null
  } catch {
    return null
  }
}

/** Null removes the key. Answers whether the value is stored. */
export function writeKey(key: string, value: string | null, store?: Storage): boolean {
  try {
    const target = store ?? globalThis.localStorage
    if (value === null) target?.removeItem(key)
    else target?.setItem(key, value)
    return target !== undefined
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
