// Private windows and full disks make storage throw; what is kept here is never worth a crash.

/** By name: where storage is forbidden, already the mention of the object throws. */
type Area = "localStorage" | "sessionStorage"

export function readKey(key: string, area: Area = "localStorage"): string | null {
  try {
    return globalThis[area]?.getItem(key) ?? null
  } catch {
    return null
  }
}

/** Null removes the key. Returns whether the value is stored. */
export function writeKey(key: string, value: string | null, area: Area = "localStorage"): boolean {
  try {
    const store = globalThis[area]
    if (value === null) store?.removeItem(key)
    else store?.setItem(key, value)
    return store !== undefined
  } catch {
    return false
  }
}

export function findKeys(pattern: RegExp): string[] {
  try {
    return Object.keys(localStorage).filter((key) => pattern.test(key))
  } catch {
    return []
  }
}

/** Removes every key that the pattern fits. */
export function dropKeys(pattern: RegExp): void {
  for (const key of findKeys(pattern)) writeKey(key, null)
}

export function readJson<T>(key: string): T | null {
  try {
    return JSON.parse(readKey(key) ?? "null") as T | null
  } catch {
    return null
  }
}
