import type { IceServer } from "@contract/auth.ts"
import { DEFAULT_STUN } from "../base/config.ts"
import { readJson, writeKey } from "../base/storage.ts"

const KEY = "vm_ice"

export const DEFAULT_ICE_SERVERS: IceServer[] = [{ urls: DEFAULT_STUN }]

/** A call can be built on it: a list with at least one entry, each with its addresses. */
export function isIceServerList(value: unknown): value is IceServer[] {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.every((server: Partial<IceServer> | null) => {
      const urls = [server?.urls ?? []].flat()
      return urls.length > 0 && urls.every((url) => typeof url === "string" && url !== "")
    })
  )
}

export function readIceCache(): IceServer[] | null {
  const list = readJson<unknown>(KEY)
  return isIceServerList(list) ? list : null
}

export function writeIceCache(list: unknown): void {
  if (isIceServerList(list)) writeKey(KEY, JSON.stringify(list))
}
