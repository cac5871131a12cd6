/*
 * Draws the upload progress of the open conversation with a button to cancel it. Progress is a
 * fraction, and null means there is nothing to show.
 */
import { Spinner } from "@/core/ui/kit.ts"
import { useMessages, useOpenScreen } from "../model/open-screen.ts"
import css from "./strips.module.css"
import own from "./upload-strip.module.css"

/** How far the file is that is on its way. */
export function UploadStrip() {
  const { conversation } = useOpenScreen()
  const progress = useMessages((state) => state.progress)
  if (progress === null) return null
  // Capped so that the bar cannot outgrow the strip: 0.456 gives 46, and 1.2 gives 100.
  const percent = Math.min(100, Math.round(progress * 100))
  return (
    <div className={`${css.strip} ${own.strip}`}>
      <Spinner size={16} />
      <span className={css.text}>{progress < 0.3 ? "Подготовка файла…" : `Отправка файла · ${percent}%`}</span>
      <button type="button" onClick={conversation.cancelUploads}>
        Отменить
      </button>
      <i className={own.bar} style={{ width: `${percent}%` }} />
    </div>
  )
}
