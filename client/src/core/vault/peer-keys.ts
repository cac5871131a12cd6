import { readJson, writeKey } from "../base/storage.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { noTrace } from "./lock-config.ts"

interface KnownPeerKey {
  /** The identity key as the server gives it. */
  pub: string
  /** When this device first saw it; milliseconds since 1970. */
  at: number
  /** The safety codes were compared. */
  verified?: true
}

/** By the peer's user id. */
type KnownPeerKeys = Record<string, KnownPeerKey>

type PeerKeyCheck =
  { state: "none" | "new" } | { state: "same"; verified: boolean } | { state: "changed"; wasVerified: boolean }

/** What no-trace mode keeps off the disk, by the own user id. */
const memory = new Map<number, KnownPeerKeys>()
onAccountWipe(() => memory.clear())

const storageKey = (myId: number) => `vm_known_keys:${myId}`

export function loadKnownKeys(myId: number): KnownPeerKeys {
  const held: unknown = noTrace() ? memory.get(myId) : readJson(storageKey(myId))
  return held && typeof held === "object" && !Array.isArray(held) ? { ...(held as KnownPeerKeys) } : {}
}

function saveKnownKeys(myId: number, keys: KnownPeerKeys): void {
  if (noTrace()) memory.set(myId, keys)
  else writeKey(storageKey(myId), JSON.stringify(keys))
}

const save = (myId: number, peerId: number, key: KnownPeerKey) =>
  saveKnownKeys(myId, { ...loadKnownKeys(myId), [peerId]: key })

/** A changed key is not remembered before the user accepts it, so that the warning comes again. */
export function checkPeerKey(
  myId: number | null | undefined,
  peerId: number | null | undefined,
  pub: string | null | undefined,
): PeerKeyCheck {
  if (!myId || !peerId || !pub) return { state: "none" }
  const known = loadKnownKeys(myId)[peerId]
  if (!known) {
    save(myId, peerId, { pub, at: Date.now() })
    return { state: "new" }
  }
  const verified = known.verified === true
  return known.pub === pub ? { state: "same", verified } : { state: "changed", wasVerified: verified }
}

export const acceptPeerKey = (myId: number, peerId: number, pub: string) => save(myId, peerId, { pub, at: Date.now() })

export function isPeerKeyVerified(myId: number, peerId: number, pub: string): boolean {
  const known = loadKnownKeys(myId)[peerId]
  return known?.pub === pub && known.verified === true
}

export function markPeerKeyVerified(myId: number, peerId: number, pub: string, verified: boolean): void {
  const known = loadKnownKeys(myId)[peerId]
  const at = known?.pub === pub ? known.at : Date.now()
  save(myId, peerId, { pub, at, ...(verified && { verified }) })
}
