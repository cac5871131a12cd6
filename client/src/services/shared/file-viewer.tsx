/*
 * Shows one file over the whole window and picks the body by type: a zoomable picture, PDF pages
 * with zoom buttons, or a plain panel with a save button. Saving, copying, forwarding and the PDF
 * pages work on the bytes, which come from the caller or are fetched from the address; until they
 * are there, the actions answer with a toast. The picture itself is displayed straight from the
 * address and doesn't wait for them.
 */
import { useRef, useState } from "react"
import { formatSize } from "@/core/base/format.ts"
import { useAction } from "@/core/hooks/use-action.ts"
import { useLoad } from "@/core/hooks/use-load.ts"
import { copyPicture } from "@/core/media/pictures.ts"
import { saveFile } from "@/core/media/save-file.ts"
import { Empty, Icon, IconBtn, Layer, Modal, Spinner, useToast } from "@/core/ui/kit.ts"
import { lazyScreen } from "@/core/ui/lazy-screen.tsx"
import { LEVELS, levelAbove } from "@/core/ui/overlays.ts"
import { ZoomImage } from "@/core/ui/zoom-image.tsx"
import { isPdfFile, type ViewerFile } from "./deal-files.ts"
import css from "./file-viewer.module.css"
import { ForwardFileSheet } from "./forward-file-sheet.tsx"

interface Props {
  file: ViewerFile
  onClose: () => void
}

/**
 * The zoom state is an index into this list, not a factor: index 1 is 1.5 and reads 150%. The
 * buttons are disabled at both ends, which keeps the index in range for the lookups below.
 */
export const PDF_ZOOM_STEPS = [1, 1.5, 2, 3] as const

/**
 * The PDF pages are a separate chunk, loaded when a PDF is first shown.
 */
const PdfPages = lazyScreen(() => import("./pdf-pages.tsx").then((m) => m.PdfPages))

async function fetchBytes(url: string): Promise<Blob> {
  const response = await fetch(url)
  // fetch resolves even on a 404 or 500, so without this check an error page would be saved or
  // forwarded as the file.
  if (!response.ok) throw new Error("Файл не загрузился")
  return response.blob()
}

/** One file in the whole window: pictures to zoom, PDF to read, all else to save. */
export function FileViewer({ file, onClose }: Props) {
  const { url, name, mime, size } = file
  const toast = useToast()
  // A dispute can lie above a bot's web app, and its receipts have to be seen there.
  const [level] = useState(() => levelAbove(LEVELS.viewer))
  // With a blob from the caller this makes no request. The blob is among the dependencies, so a
  // new one replaces the old result.
  const load = useLoad(async () => file.blob ?? (await fetchBytes(url)), [url, file.blob])
  // Asking the caller's blob first makes the bytes available on the very first render, before the
  // hook has settled.
  const blob = file.blob ?? load.data
  const [zoom, setZoom] = useState(0)
  // Set only once the bytes are there, because the forwarding sheet needs them.
  const [isForwarding, setForwarding] = useState(false)
  // A ref is enough: only the click handler reads it, and a change must not redraw the viewer.
  // While the picture is zoomed, a click on it doesn't close the window.
  const isZoomed = useRef(false)
  const isPicture = mime.startsWith("image/")
  // An image type wins over a name that ends in .pdf, so such a file is treated as a picture.
  const isPdf = !isPicture && isPdfFile(file)

  const notYet = load.error ? "Файл не загрузился" : "Файл ещё загружается"
  const [save, isSaving] = useAction(async () => {
    if (!blob) return toast(notYet)
    const place = await saveFile(blob, name || "file")
    // An empty result from saving brings no success message.
    if (place) toast(place, "success")
  })
  const [copy, isCopying] = useAction(async () => {
    if (!blob) return toast(notYet)
    try {
      await copyPicture(blob)
    } catch (cause) {
      // The cause is kept, but the reader gets advice on what still works: saving or forwarding.
      throw new Error("Здесь картинку не скопировать — сохраните её или перешлите", { cause })
    }
    toast("Картинка скопирована", "success")
  })

  return (
    <Layer>
      <Modal
        className={`lightbox ${css.viewer}`}
        label={name || (isPicture ? "Фото" : "Файл")}
        level={level}
        style={{ zIndex: level }}
        onClose={onClose}
      >
        <div className={css.bar}>
          <IconBtn name="back" title="Назад" wayBack onClick={onClose} />
          <span className={css.name}>{name || (isPicture ? "Фото" : "Файл")}</span>
          {isPicture && <IconBtn name="copy" title="Скопировать" disabled={isCopying} onClick={() => void copy()} />}
          <IconBtn
            name="forward"
            title="Переслать в чат"
            onClick={() => (blob ? setForwarding(true) : toast(notYet))}
          />
          <IconBtn name="download" title="Сохранить" disabled={isSaving} onClick={() => void save()} />
          <IconBtn name="close" title="Закрыть" wayBack onClick={onClose} />
        </div>
        {isPicture ? (
          // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard closes it with Escape
          // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard closes it with Escape
          <div className={css.picture} onClick={() => !isZoomed.current && onClose()}>
            <ZoomImage src={url} onZoom={(zoomed) => (isZoomed.current = zoomed)} />
          </div>
        ) : isPdf ? (
          <>
            {blob ? (
              <PdfPages blob={blob} zoom={PDF_ZOOM_STEPS[zoom]!} />
            ) : load.error ? (
              <Empty icon="file" text="Файл не загрузился. Закройте и откройте его ещё раз." />
            ) : (
              <div className={css.wait}>
                <Spinner size={34} />
              </div>
            )}
            {blob && (
              <div className={css.zoom}>
                <button type="button" title="Уменьшить" disabled={zoom === 0} onClick={() => setZoom(zoom - 1)}>
                  −
                </button>
                <span>{Math.round(PDF_ZOOM_STEPS[zoom]! * 100)}%</span>
                <button
                  type="button"
                  title="Увеличить"
                  disabled={zoom === PDF_ZOOM_STEPS.length - 1}
                  onClick={() => setZoom(zoom + 1)}
                >
                  +
                </button>
              </div>
            )}
          </>
        ) : (
          <div className={css.other}>
            <Icon name="file" size={64} stroke={1.2} />
            <b>{name || "Файл"}</b>
            {size !== undefined && <span>{formatSize(size)}</span>}
            <button type="button" className="btn primary" disabled={isSaving} onClick={() => void save()}>
              Сохранить и открыть
            </button>
          </div>
        )}
      </Modal>
      {isForwarding && blob && (
        <ForwardFileSheet
          file={file}
          blob={blob}
          onClose={() => setForwarding(false)}
          onDone={() => setForwarding(false)}
        />
      )}
    </Layer>
  )
}
