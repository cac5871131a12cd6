import { useEffect } from "react"
import { raise } from "@/core/base/window-events.ts"
import { SmallPicture } from "@/core/ui/kit.ts"
import css from "./sticker-panel.module.css"
import { stickerStore, useStickerPacks } from "./sticker-store.ts"
import { BUILTIN_STICKERS, stickerImageUrl } from "./sticker-text.ts"

interface Props {
  onPick: (id: string) => void
}

function BuiltinStickerGrid({ onPick }: Props) {
  return (
    <div className={css.grid}>
      {BUILTIN_STICKERS.map(({ id, label }) => (
        <StickerButton key={id} id={id} title={label} onPick={onPick} />
      ))}
    </div>
  )
}

/** The built-in stickers, then those of the user's packs. */
export function StickerPanel({ onPick }: Props) {
  const packs = useStickerPacks()
  useEffect(() => {
    // Without an answer the built-in ones are there all the same.
    stickerStore.load().catch(() => {})
  }, [])
  return (
    <>
      <h3 className={css.heading}>Vellomirk</h3>
      <BuiltinStickerGrid onPick={onPick} />
      {packs?.map(
        ({ id, name, stickers }) =>
          stickers.length > 0 && (
            <section key={id}>
              <h3 className={css.heading}>{name}</h3>
              <div className={css.grid}>
                {stickers.map((sticker) => (
                  <StickerButton
                    key={sticker.id}
                    id={`u${sticker.id}`}
                    title={sticker.emoji || name}
                    label={sticker.emoji || "Стикер"}
                    onPick={onPick}
                  />
                ))}
              </div>
            </section>
          ),
      )}
      <button type="button" className={`btn ghost sm block ${css.packs}`} onClick={() => raise("vm:sticker-packs")}>
        Мои наборы стикеров
      </button>
    </>
  )
}

interface ButtonProps extends Props {
  id: string
  title: string
  /** The title, unless told. */
  label?: string
}

function StickerButton({ id, title, label = title, onPick }: ButtonProps) {
  return (
    <button type="button" title={title} aria-label={label} onClick={() => onPick(id)}>
      <SmallPicture src={stickerImageUrl(id)} alt={label} loading="lazy" />
    </button>
  )
}
