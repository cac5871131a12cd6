/*
 * Manages sticker packs: their owners create, rename, fill and delete them, and other people add
 * them to their own panel. Three tables hold packs, stickers and additions, with indexes that find
 * rows by person or by pack. Changes to a pack go through ownPack, and replies about one pack go
 * through replyFor, which shapes it for the reader. The picture bytes live in files that the
 * sticker records name.
 */
import { randomBytes } from "node:crypto"
import type { StickerPack, StickerPackReply, StickerPacksReply } from "../../contract/stickers.ts"
import { Failure, forbidden, notFound } from "../base/failure.ts"
import { dropFile, fileResponse, keepFile } from "../base/files.ts"
import { textOf } from "../base/input.ts"
import { checkPicture } from "../base/pictures.ts"
import type { Service } from "../base/service.ts"

interface PackRecord {
  id: number
  owner_id: number
  name: string
  slug: string
}

interface StickerRecord {
  id: number
  pack_id: number
  file: string
}

/** Somebody else's pack in the user's panel. */
interface AddedRecord {
  /**
   * Person and pack joined, as in "7:12", so adding a pack twice rewrites one row.
   */
  id: string
  user_id: number
  pack_id: number
}

const MAX_BYTES = 300 * 1024

export function stickers({ http, state, accounts }: Service) {
  const packs = state.table<PackRecord>("sticker_packs")
  const pictures = state.table<StickerRecord>("stickers")
  const added = state.table<AddedRecord>("stickers_added")
  const ownPacks = packs.index((pack) => pack.owner_id)
  const stickersOf = pictures.index((sticker) => sticker.pack_id)
  const addedBy = added.index((row) => row.user_id)
  const addersOf = added.index((row) => row.pack_id)

  // mine and added depend on the reader, so the result must not be reused for another person. The
  // owner's name is empty once that account is gone.
  const packFor = (userId: number, pack: PackRecord): StickerPack => ({
    id: pack.id,
    name: pack.name,
    slug: pack.slug,
    stickers: stickersOf(pack.id).map(({ id }) => ({ id })),
    mine: pack.owner_id === userId,
    owner: accounts.users.get(pack.owner_id)?.display_name ?? "",
    added: added.get(`${userId}:${pack.id}`) !== undefined,
  })
  const replyFor = (userId: number, pack: PackRecord | undefined): StickerPackReply => {
    if (!pack) throw notFound("Такого набора нет — возможно, его удалили")
    return { pack: packFor(userId, pack) }
  }
  // Throws 404 for an unknown pack and 403 for somebody else's, so a caller that gets a value back
  // may change it.
  const ownPack = (userId: number, id: unknown): PackRecord => {
    const pack = packs.get(Number(id))
    if (!pack) throw notFound("Такого набора нет — возможно, его удалили")
    if (pack.owner_id !== userId) throw forbidden("Это чужой набор")
    return pack
  }
  // The record and its file go together; removing just the record would leave a file nothing
  // points to.
  const drop = ({ id, file }: StickerRecord) => {
    pictures.remove(id)
    dropFile(state, file)
  }

  http.get("/api/stickers/my", ({ user }): StickerPacksReply => {
    const others = addedBy(user.id).flatMap(({ pack_id }) => packs.get(pack_id) ?? [])
    // Own packs come first, then the added ones.
    return { packs: [...ownPacks(user.id), ...others].map((pack) => packFor(user.id, pack)) }
  })

  // A message shows it as a plain image, which carries no token.
  http.open.get("/api/stickers/img/:id{[0-9]+}", ({ params, header }) =>
    fileResponse(state, pictures.get(Number(params.id))?.file ?? "", header("range")),
  )

  // An unknown sticker is looked up as pack 0, and replyFor turns a pack that isn't found into a
  // 404.
  http.get("/api/stickers/:id{[0-9]+}/pack", ({ user, params }) =>
    replyFor(user.id, packs.get(pictures.get(Number(params.id))?.pack_id ?? 0)),
  )

  http.get("/api/stickers/packs/by/:slug", ({ user, params }) =>
    replyFor(
      user.id,
      packs.find((pack) => pack.slug === params.slug),
    ),
  )

  http.post("/api/stickers/packs", ({ user, body }) => {
    const name = textOf(body.name, "название набора", 48)
    // Six random bytes give 12 hex digits. Unlike the id, the slug can't be guessed by counting.
    const slug = randomBytes(6).toString("hex")
    return replyFor(user.id, packs.put({ id: state.nextId("sticker_packs"), owner_id: user.id, name, slug }))
  })

  http.patch("/api/stickers/packs/:id{[0-9]+}", ({ user, params, body }) => {
    const pack = ownPack(user.id, params.id)
    // The name is replaced and the rest copied, so the slug that others open the pack by survives
    // a rename.
    return replyFor(user.id, packs.put({ ...pack, name: textOf(body.name, "название набора", 48) }))
  })

  http.delete("/api/stickers/packs/:id{[0-9]+}", ({ user, params }) => {
    const { id } = ownPack(user.id, params.id)
    packs.remove(id)
    // Additions and stickers hold the pack's id, so they are cleared with it; otherwise rows and
    // files would outlive the pack.
    for (const row of addersOf(id)) added.remove(row.id)
    for (const sticker of stickersOf(id)) drop(sticker)
  })

  http.post("/api/stickers/packs/:id{[0-9]+}/add", ({ user, params }) => {
    const pack = packs.get(Number(params.id))
    // Owners already see their own pack, so no row is made for them, yet they get the normal
    // reply. An unknown pack ends in replyFor's 404.
    if (pack && pack.owner_id !== user.id) {
      added.put({ id: `${user.id}:${pack.id}`, user_id: user.id, pack_id: pack.id })
    }
    return replyFor(user.id, pack)
  })

  // The key starts with the caller's id, so this reaches only their own additions.
  http.delete("/api/stickers/packs/:id{[0-9]+}/add", ({ user, params }) => added.remove(`${user.id}:${params.id}`))

  // The route limit is 64 KiB above MAX_BYTES to leave room for the form around the file. A
  // picture slightly over the maximum thus still meets the more exact check inside.
  http.post(
    "/api/stickers/packs/:id{[0-9]+}/stickers",
    async ({ user, params, form }) => {
      const file = form?.get("file")
      const bytes = file instanceof File ? new Uint8Array(await file.arrayBuffer()) : new Uint8Array()
      if (bytes.length > MAX_BYTES) throw new Failure(413, "Стикер больше 300 КБ", "FILE_TOO_BIG")
      await checkPicture(bytes, ["png", "webp"], "Стикер должен быть картинкой PNG или WebP")
      // Looked up after the last await: a pack deleted while the picture was being checked is
      // noticed here, and nothing can come between this and the put.
      const pack = ownPack(user.id, params.id)
      pictures.put({ id: state.nextId("stickers"), pack_id: pack.id, file: keepFile(state, bytes) })
      return replyFor(user.id, pack)
    },
    { limit: MAX_BYTES + 64 * 1024 },
  )

  http.delete("/api/stickers/:id{[0-9]+}", ({ user, params }) => {
    const sticker = pictures.get(Number(params.id))
    if (!sticker) throw notFound("Такого стикера нет — возможно, его удалили")
    // A sticker has no owner of its own; the right to delete it comes from its pack.
    const pack = ownPack(user.id, sticker.pack_id)
    drop(sticker)
    return replyFor(user.id, pack)
  })
}
