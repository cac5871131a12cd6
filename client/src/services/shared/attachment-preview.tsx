/*
 * Loads a deal's file by its API path and shows a spinner, a failure text, a thumbnail or a file
 * button, depending on how far that got and on the MIME type. A picture that fails to display
 * falls back to the file button, and the viewer then gets it as plain bytes, so that it offers
 * saving instead of an empty picture. Pressing either button opens the viewer over the preview.
 */
import type { DealFileRef } from "@contract/deals.ts"
import { useState } from "react"
import { useLoad } from "@/core/hooks/use-load.ts"
import { nameByKind, shortFileName } from "@/core/media/file-name.ts"
import { Icon, Spinner } from "@/core/ui/kit.ts"
import css from "./attachment-preview.module.css"
import { dealFileCache, fetchDealFile, isPdfFile } from "./deal-files.ts"
import { FileViewer } from "./file-viewer.tsx"

interface Props {
  /** API path of the file. */
  path: string
  file: DealFileRef
}

/** A file in the discussion of a deal. A press opens it in the whole window. */
export function AttachmentPreview(props: Props) {
  // Another file must not begin with what is known of this one.
  return <Preview key={props.path} {...props} />
}

function Preview({ path, file }: Props) {
  const load = useLoad(() => fetchDealFile(path), [path])
  const [isOpen, setOpen] = useState(false)
  /** A picture that this device can't show. */
  const [isUnknown, setUnknown] = useState(false)
  const { mime = "", size } = file
  const name = nameByKind(file.name ?? "", mime)
  // The shared cache comes first, so a file loaded earlier appears without a spinner. The hook's
  // own result still serves when the file was not cached because the account changed during
  // loading.
  const loaded = dealFileCache.get(path) ?? load.data
  const isPicture = mime.startsWith("image/")

  if (!loaded) {
    return load.error ? (
      <span className={css.lost}>файл недоступен</span>
    ) : (
      <span className={isPicture ? css.waitingPhoto : css.waiting}>
        <Spinner size={16} />
      </span>
    )
  }
  // The photo wording appears only after the picture failed to display, since a visible thumbnail
  // has no caption.
  const sub = isPdfFile(file) ? "PDF · открыть" : isPicture ? "фото · сохранить" : "открыть"
  return (
    <>
      {isPicture && !isUnknown ? (
        <button type="button" className={css.photo} title="Открыть" onClick={() => setOpen(true)}>
          <img src={loaded.url} alt={name || "фото"} onError={() => setUnknown(true)} />
        </button>
      ) : (
        <button type="button" className={css.file} onClick={() => setOpen(true)}>
          <span className="sign">
            <Icon name="file" size={20} />
          </span>
          <span className={css.about}>
            <b title={name}>{shortFileName(name) || "Файл"}</b>
            <span>{sub}</span>
          </span>
        </button>
      )}
      {isOpen && (
        <FileViewer
          file={{ ...loaded, name, mime: isUnknown ? "application/octet-stream" : mime, size }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}
