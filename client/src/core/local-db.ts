export type StoreName = "kv" | "chatKeys" | "media" | "messages"

const later = (): never => {
  throw new Error("not built yet")
}

/** The device's database. Each call is a transaction of its own. */
export const idb = {
  get: <T = unknown>(_store: StoreName, _key: IDBValidKey): Promise<T | undefined> => later(),
  set: (_store: StoreName, _key: IDBValidKey, _value: unknown): Promise<void> => later(),
  del: (_store: StoreName, _key: IDBValidKey): Promise<void> => later(),
  clear: (_store: StoreName): Promise<void> => later(),
  keys: (_store: StoreName): Promise<IDBValidKey[]> => later(),
}
