import { type ChangeEvent, type ReactNode, useEffect, useState } from "react"
import { compressPhoto } from "@/conversation/shared/pictures.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import css from "./photo-picker.module.css"

const MAX_BYTES = 3 * 1024 * 1024

interface Props {
  title: string
  photo: File | null
  onPick: (photo: File) => void
  /** px */
  size?: number
  /** What is seen before a photo is picked. */
  children?: ReactNode
  /** Stands below and can be pressed as well. */
  caption?: ReactNode
}

/** Takes a picture for a group or channel, made small before it travels. */
export function PhotoPicker({ title, photo, onPick, size = 64, children, caption }: Props) {
  const [preview, setPreview] = useState<string>()
  useEffect(() => {
    if (!photo) return
    const url = URL.createObjectURL(photo)
    setPreview(url)
    return () => URL.revokeObjectURL(url)
  }, [photo])

  const [take, busy] = useAction(async (file: File) => {
    const small = await compressPhoto(file, { maxDim: 480, quality: 0.7 })
    if (small.size > MAX_BYTES) throw new Error("Фото больше 3 МБ")
    onPick(small)
  })
  const onChange = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0]
    if (file) void take(file)
    // The same file can be chosen again.
    target.value = ""
  }

  return (
    <label className={css.picker} title={title}>
      <input
        type="file"
        accept="image/jpeg,image/png,image/webp"
        aria-label={title}
        disabled={busy}
        onChange={onChange}
      />
      <span className={css.photo} style={{ width: size, height: size }}>
        {busy ? (
          <Spinner size={20} />
        ) : photo && preview ? (
          <img src={preview} alt="" />
        ) : (
          (children ?? <Icon name="camera" size={24} />)
        )}
      </span>
      {caption && <span className={css.caption}>{caption}</span>}
    </label>
  )
}
