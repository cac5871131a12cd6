import type { StickerPack, StickerPacksReply } from "@contract/stickers.ts"
import { useSyncExternalStore } from "react"
import { latest } from "@/core/base/async.ts"
import { onAccountWipe } from "@/core/base/wipe.ts"
import { api } from "@/core/net/api.ts"

let packs: StickerPack[] | null = null
const listeners = new Set<(packs: StickerPack[]) => void>()
const begin = latest()

function keep(next: StickerPack[]): StickerPack[] {
  packs = next
  for (const listener of listeners) listener(next)
  return next
}

/** The packs in the user's panel: the own ones and the added ones. */
export const stickerStore = {
  /** Null before the first load. */
  cached: () => packs,

  async load(force = false): Promise<StickerPack[]> {
    if (packs && !force) return packs
    const isLatest = begin()
    const { packs: loaded = [] } = await api<Partial<StickerPacksReply>>("/api/stickers/my")
    // Else it was asked for before a change or a sign-out, and would undo them.
    if (isLatest()) keep(loaded)
    return packs ?? loaded
  },

  put(pack: StickerPack | null, removedId?: number): void {
    if (!packs) return
    begin.stop()
    if (removedId !== undefined) keep(packs.filter(({ id }) => id !== removedId))
    else if (pack) {
      const isKnown = packs.some(({ id }) => id === pack.id)
      keep(isKnown ? packs.map((known) => (known.id === pack.id ? pack : known)) : [...packs, pack])
    }
  },

  reset(): void {
    begin.stop()
    packs = null
  },
}

/** Returns the end of it. */
function subscribeStickers(listener: (packs: StickerPack[]) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const useStickerPacks = () => useSyncExternalStore(subscribeStickers, stickerStore.cached)

onAccountWipe(stickerStore.reset)
