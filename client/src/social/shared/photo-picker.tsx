import { type ReactNode, useEffect, useState } from "react"
import { useAction } from "@/core/hooks/use-action.ts"
import { useObjectUrl } from "@/core/hooks/use-object-url.ts"
import { compressPhoto } from "@/core/media/pictures.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import { onFiles } from "@/core/ui/on-files.ts"
import css from "./photo-picker.module.css"

const MAX_BYTES = 3 * 1024 * 1024

/** Resolves once the photo is made small: whoever is quicker to press "Создать" waits for it. */
export type PickedPhoto = Promise<File>

interface Props {
  title: string
  photo: PickedPhoto | null
  /** Null: it can't be taken, which the person has been told. */
  onPick: (photo: PickedPhoto | null) => void
  /** px */
  size?: number
  /** What is seen before a photo is picked. */
  children?: ReactNode
  /** Stands below and can be pressed as well. */
  caption?: ReactNode
}

async function shrink(file: File): PickedPhoto {
  const small = await compressPhoto(file, { maxDim: 480, quality: 0.7 })
  if (small.size > MAX_BYTES) throw new Error("Фото больше 3 МБ")
  return small
}

function useSmall(photo: PickedPhoto | null): File | null {
  const [small, setSmall] = useState<{ of: PickedPhoto; file: File }>()
  useEffect(() => void photo?.then((file) => setSmall({ of: photo, file })).catch(() => {}), [photo])
  return small && small.of === photo ? small.file : null
}

/** Takes a picture for a group, a channel or a bot, made small before it travels. */
export function PhotoPicker({ title, photo, onPick, size = 64, children, caption }: Props) {
  const preview = useObjectUrl(useSmall(photo))
  const [take, busy] = useAction(async (file: File) => {
    const small = shrink(file)
    onPick(small)
    await small.catch((error) => {
      onPick(null)
      throw error
    })
  })

  return (
    <label className={css.picker} title={title}>
      <input
        type="file"
        accept="image/jpeg,image/png,image/webp"
        aria-label={title}
        disabled={busy}
        onChange={onFiles(([file]) => void take(file))}
      />
      <span className={css.photo} style={{ width: size, height: size }}>
        {busy ? (
          <Spinner size={20} />
        ) : preview ? (
          <img src={preview} alt="" />
        ) : (
          (children ?? <Icon name="camera" size={24} />)
        )}
      </span>
      {caption && <span className={css.caption}>{caption}</span>}
    </label>
  )
}
