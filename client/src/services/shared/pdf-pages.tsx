import type { PDFDocumentLoadingTask, PDFPageProxy } from "pdfjs-dist"
import * as pdf from "pdfjs-dist/legacy/build/pdf.mjs"
import PdfWorker from "pdfjs-dist/legacy/build/pdf.worker.mjs?worker"
import { type CSSProperties, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { Empty, Spinner } from "@/core/ui/kit.ts"
import css from "./pdf-pages.module.css"

interface Props {
  blob: Blob
  /** 1: as wide as the window. */
  zoom: number
}

export const PDF_PAGE_LIMIT = 50
/** Some phones draw nothing at all on a larger canvas. */
const MOST_PIXELS = 2 ** 24

/** Of a picture in it. A scan of a whole sheet has half as many. */
const maxImageSize = 2 ** 26

const folder = (name: string) => new URL(`/pdf/${name}/`, location.href).href

interface Opened {
  pages: PDFPageProxy[]
  /** Of the whole document. */
  count: number
}

/** The pages of a PDF below one another. */
export function PdfPages({ blob, zoom }: Props) {
  const [opened, setOpened] = useState<Opened>()
  const [failed, setFailed] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const zoomBefore = useRef(zoom)

  useEffect(() => {
    // Each file has a worker of its own: ending it frees all that the file takes.
    const port = new PdfWorker()
    let task: PDFDocumentLoadingTask | undefined
    let wanted = true
    const open = async () => {
      const data = new Uint8Array(await blob.arrayBuffer())
      if (!wanted) return
      // The library types its own option wrongly.
      const worker = new pdf.PDFWorker({ port: port as never })
      const [wasmUrl, standardFontDataUrl] = [folder("wasm"), folder("fonts")]
      task = pdf.getDocument({ data, worker, isEvalSupported: false, maxImageSize, wasmUrl, standardFontDataUrl })
      const file = await task.promise
      const numbers = Array.from({ length: Math.min(file.numPages, PDF_PAGE_LIMIT) }, (_, index) => index + 1)
      const pages = await Promise.all(numbers.map((number) => file.getPage(number)))
      if (wanted) setOpened({ pages, count: file.numPages })
    }
    open().catch(() => wanted && setFailed(true))
    return () => {
      wanted = false
      void task?.destroy()
      port.terminate()
    }
  }, [blob])

  // The reader stays at the same words.
  useLayoutEffect(() => {
    const box = list.current
    const by = zoom / zoomBefore.current
    zoomBefore.current = zoom
    if (!box || by === 1) return
    const [x, y] = [box.clientWidth / 2, box.clientHeight / 2]
    box.scrollTo((box.scrollLeft + x) * by - x, (box.scrollTop + y) * by - y)
  }, [zoom])

  if (failed) {
    const text = "Не получилось показать PDF. Нажмите «Сохранить» и откройте файл в другой программе."
    return (
      <div className={css.middle}>
        <Empty icon="file" text={text} />
      </div>
    )
  }
  if (!opened) {
    return (
      <div className={css.middle}>
        <Spinner size={34} />
      </div>
    )
  }
  const { pages, count } = opened
  return (
    <div ref={list} className={css.list}>
      <div className={css.pages} style={{ "--zoom": zoom } as CSSProperties}>
        {pages.map((page) => (
          <Page key={page.pageNumber} page={page} zoom={zoom} onFail={() => setFailed(true)} />
        ))}
      </div>
      {count > PDF_PAGE_LIMIT && (
        <p className={css.note}>
          Показаны первые {PDF_PAGE_LIMIT} страниц из {count}. Весь файл — кнопкой «Сохранить».
        </p>
      )}
    </div>
  )
}

/** Drawn only near the screen: fifty large pages together take more memory than a device has. */
function Page({ page, zoom, onFail }: { page: PDFPageProxy; zoom: number; onFail: () => void }) {
  const box = useRef<HTMLDivElement>(null)
  const isNear = useNearby(box, 300, `.${css.list}`)
  const fail = useEffectEvent(onFail)
  const { width, height } = page.getViewport({ scale: 1 })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the zoom changes the width of the box
  useEffect(() => {
    const sheet = box.current!
    if (!isNear) {
      sheet.replaceChildren()
      page.cleanup()
      return
    }
    const wanted = (sheet.clientWidth / width) * Math.min(2, devicePixelRatio || 1)
    const viewport = page.getViewport({ scale: Math.min(wanted, Math.sqrt(MOST_PIXELS / (width * height))) })
    const canvas = document.createElement("canvas")
    canvas.width = Math.floor(viewport.width)
    canvas.height = Math.floor(viewport.height)
    const task = page.render({ canvas, viewport })
    task.promise.then(
      // Until then the coarser picture of the page stays.
      () => sheet.replaceChildren(canvas),
      (error) => error instanceof pdf.RenderingCancelledException || fail(),
    )
    return () => task.cancel()
  }, [isNear, zoom, page, width, height])

  return <div ref={box} className={css.page} style={{ aspectRatio: `${width} / ${height}` }} />
}
