export interface Sticker {
  id: number
  emoji?: string
}

export interface StickerPack {
  id: number
  name: string
  /** The last part of its public link. */
  slug: string
  /** In the order in which they are shown. */
  stickers: Sticker[]
  /** The pack belongs to the reader. */
  mine: boolean
  owner: string
  /** Somebody else's pack is in the reader's panel. */
  added: boolean
}

export interface StickerPacksReply {
  packs: StickerPack[]
}

export interface StickerPackReply {
  pack: StickerPack
}
