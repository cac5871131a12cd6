/*
 * Shows a saved listing with its stock, its photos and the button that publishes it or just closes
 * the editor. Either button first sends the goods that are still only typed, because publishing
 * without them could find the stock empty. Each answer from publishing or from a photo change
 * carries the whole listing and goes up through `onChanged`, and the new state comes back as a
 * prop.
 */
import type { BoardFees, BoardListing, BoardListingReply } from "@contract/board.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { compressPhoto } from "@/core/media/pictures.ts"
import { api } from "@/core/net/api.ts"
import { Icon, IconBtn, Spinner, useToast } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import { fmtCoin } from "@/wallet/shared/money.ts"
import css from "./board.module.css"
import { ListingChip } from "./board-bits.tsx"
import { outOfStock } from "./board-texts.ts"
import editorCss from "./editor.module.css"
import { ListingPhoto } from "./listing-photo.tsx"
import { ListingStock, useTypedStock } from "./listing-stock.tsx"
import { publishListing } from "./publish-listing.ts"

/**
 * At this number the picker disappears: with 3 photos it is still there, with 4 one has to be
 * removed first.
 */
const MOST_PHOTOS = 4

interface Props {
  listing: BoardListing
  fees: BoardFees
  onChanged: (answer: BoardListingReply) => void
  onBack: () => void
  onClose: () => void
}

/** What a saved listing still needs before others see it. */
export function ListingFinish({ listing, fees, onChanged, onBack, onClose }: Props) {
  const { id, status, kind } = listing
  const toast = useToast()
  // In any other state, such as "active" or "review", the button reads "Готово" and asks for no
  // publishing.
  const canPublish = status === "draft" || status === "paused" || status === "sold_out"
  // Held here and not in `ListingStock`, so that the text area and the two buttons below work on
  // the same typed text.
  const stock = useTypedStock(id)
  /** Whoever has written them down means to sell them, also without a press on "Добавить". */
  const addWritten = async () => {
    // Other kinds have no list of goods. With nothing typed `add` returns without a request.
    if (kind === "instant") await stock.add()
  }
  // Closes only after the typed goods have arrived. When adding fails, the window stays open with
  // the text in it.
  const [finish, finishing] = useAction(async () => {
    await addWritten()
    onClose()
  })
  // The order matters: goods, publishing, then the message by the state that came back, since a
  // request to publish does not have to end in "active". A failure while adding stops it before
  // anything is published.
  const [publish, busy] = useAction(async () => {
    await addWritten()
    const answer = await publishListing(id)
    // Without an answer nothing has changed here, so the window stays as it is.
    if (!answer) return
    const next = answer.listing
    // The listing has nothing to sell. The new state is passed on first, and the throw then skips
    // the success message and the closing, so the seller can add stock right here.
    if (next.status === "sold_out") {
      onChanged(answer)
      throw new Error(outOfStock(kind))
    }
    // A removal is told with the moderator's note, or with an empty one if there is none. A state
    // without words of its own is reported as saved.
    if (next.status === "removed") toast(`Снято: ${next.moderation_note ?? ""}`, "error")
    else if (next.status === "active") toast("Опубликовано", "success")
    else toast(next.status === "review" ? "Отправлено на проверку" : "Сохранено", "success")
    onChanged(answer)
    onClose()
  })
  return (
    <div className={`${css.page} ${editorCss.step}`}>
      <p>
        Черновик #{id} сохранён. {status !== "draft" && <ListingChip status={status} />}
      </p>
      {kind === "instant" && <ListingStock listingId={id} typed={stock} />}
      <Photos listing={listing} onChanged={onChanged} />
      <p className="hint">
        Первые {fees.free_listings} активных объявлений бесплатно, дальше {fmtCoin(fees.listing_vlm_month)}
        /объявление/мес.
      </p>
      <div className={editorCss.buttons}>
        <button type="button" className="btn" onClick={onBack}>
          Назад
        </button>
        {canPublish ? (
          <button type="button" className="btn primary" disabled={busy} onClick={() => void publish()}>
            {busy ? "…" : "Опубликовать"}
          </button>
        ) : (
          <button type="button" className="btn primary" disabled={finishing} onClick={() => void finish()}>
            Готово
          </button>
        )}
      </div>
    </div>
  )
}

/**
 * Adding and removing use the same path with different methods. The list itself is not kept here:
 * it changes when `onChanged` brings the new listing down again.
 */
function Photos({ listing: { id, photos }, onChanged }: Pick<Props, "listing" | "onChanged">) {
  const path = `/api/board/listings/${id}/photo`
  const once = useOneEffect()
  // The picture is compressed before the request, so a file that cannot be compressed fails here
  // and nothing is sent.
  const [add, busy] = useAction(async (file: File) => {
    const formData = new FormData()
    formData.set("photo", await compressPhoto(file))
    const answer = await once([file.name, file.size, file.lastModified], (idemKey) =>
      api<BoardListingReply>(path, { method: "POST", formData, idemKey }),
    )
    onChanged(answer)
  })
  // A photo is named by its address and not by its position, which shifts when an earlier one
  // goes.
  const [remove, removing] = useAction(async (url: string) => {
    onChanged(await api<BoardListingReply>(path, { method: "DELETE", body: { url } }))
  })
  return (
    <section>
      <h4 className="section-h">
        Фото ({photos.length} из {MOST_PHOTOS})
      </h4>
      <div className={editorCss.photos}>
        {photos.map((photo, index) => (
          <span key={photo}>
            <ListingPhoto path={photo} />
            <IconBtn
              name="close"
              size={16}
              title={`Убрать фото ${index + 1}`}
              disabled={removing}
              onClick={() => void remove(photo)}
            />
          </span>
        ))}
        {photos.length < MOST_PHOTOS && (
          <label title="Добавить фото">
            <input
              type="file"
              accept="image/jpeg,image/png,image/webp"
              aria-label="Добавить фото"
              disabled={busy}
              onChange={onFiles(([file]) => void add(file))}
            />
            {busy ? <Spinner size={20} /> : <Icon name="plus" size={24} />}
          </label>
        )}
      </div>
    </section>
  )
}
