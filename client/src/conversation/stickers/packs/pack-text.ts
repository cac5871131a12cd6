/*
 * Words a pack's sticker count in Russian and limits its name's length.
 */
import type { StickerPack } from "@contract/stickers.ts"
import { pluralRu } from "@/core/base/format.ts"

export const stickerCount = ({ stickers }: StickerPack) => pluralRu(stickers.length, "стикер", "стикера", "стикеров")

export const MAX_PACK_NAME = 48
