/*
 * Lists the sticker packs of the sticker store and creates new ones by name. The list is drawn
 * from the store and not from the result of the load, so a pack put there by the form needs no
 * reload to appear. A new pack is handed to the same callback as a tapped one, so creating it also
 * opens it.
 */
import type { StickerPack, StickerPackReply } from "@contract/stickers.ts"
import { useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { useOneEffect } from "@/core/hooks/use-one-effect.ts"
import { api } from "@/core/net/api.ts"
import { inPage } from "@/core/ui/in-page.ts"
import { Icon, Row, Sheet, SmallPicture, Spinner, useToast, Waiting } from "@/core/ui/kit.ts"
import { stickerStore, useStickerPacks } from "../sticker-store.ts"
import { stickerImageUrl } from "../sticker-text.ts"
import { MAX_PACK_NAME, stickerCount } from "./pack-text.ts"
import css from "./packs.module.css"

interface Props {
  onClose: () => void
  onOpen: (pack: StickerPack) => void
}

export function MyStickerPacksSheet({ onClose, onOpen }: Props) {
  const packs = useStickerPacks()
  const toast = useToast()
  // The result is ignored here; only the error and the retry are used, as the packs come through
  // useStickerPacks.
  const { error, reload } = useLoad(() => stickerStore.load(true), [])
  // Told as a toast too, because with packs already in the store the list stays up and the error
  // has no other place.
  useEffect(() => {
    if (error) toast(error.message, "error")
  }, [error, toast])
  return (
    <Sheet open onClose={onClose} title="Мои наборы стикеров">
      {packs ? (
        <>
          {packs.length > 0 ? (
            <div className="list">
              {packs.map((pack) => (
                <PackRow key={pack.id} pack={pack} onClick={() => onOpen(pack)} />
              ))}
            </div>
          ) : (
            <p className="hint">Наборов пока нет. Создайте свой или добавьте чужой — нажмите на его стикер в чате</p>
          )}
          <NewPack onCreated={onOpen} />
        </>
      ) : (
        <Waiting error={error} onRetry={reload} />
      )}
    </Sheet>
  )
}

function PackRow({ pack, onClick }: { pack: StickerPack; onClick: () => void }) {
  // Undefined for a pack without stickers, which then shows an icon as its face.
  const first = pack.stickers[0]
  return (
    <Row
      left={
        <span className={css.face}>
          {first ? <SmallPicture src={stickerImageUrl(`u${first.id}`)} alt="" /> : <Icon name="smile" size={24} />}
        </span>
      }
      title={pack.name}
      sub={`${stickerCount(pack)} · ${pack.mine ? "ваш" : pack.owner}`}
      onClick={onClick}
    />
  )
}

function NewPack({ onCreated }: { onCreated: (pack: StickerPack) => void }) {
  const [name, setName] = useState("")
  const once = useOneEffect()
  const [create, busy] = useAction(async (name: string) => {
    // The name is what identifies this creation to once, which supplies the idemKey sent with the
    // request.
    const { pack } = await once(name, (idemKey) =>
      api<StickerPackReply>("/api/stickers/packs", { method: "POST", body: { name }, idemKey }),
    )
    // Reached only after the reply: a failed request leaves the name in the field for another try.
    // The store gets the pack before the caller opens it.
    stickerStore.put(pack)
    setName("")
    onCreated(pack)
  })
  // A name of blanks sends nothing, and blanks around a name are cut off before it is sent.
  const submit = inPage(() => name.trim() && void create(name.trim()))
  return (
    <form className={css.create} onSubmit={submit}>
      <input
        className="input"
        value={name}
        onChange={(event) => setName(event.target.value)}
        placeholder="Название нового набора"
        aria-label="Название нового набора"
        maxLength={MAX_PACK_NAME}
        enterKeyHint="done"
      />
      <button type="submit" className="btn primary" disabled={!name.trim() || busy}>
        {busy ? <Spinner size={18} /> : "Создать"}
      </button>
    </form>
  )
}
