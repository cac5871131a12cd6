import { type CSSProperties, useEffect, useLayoutEffect, useRef, useState } from "react"
import { useNearby } from "@/core/hooks/use-nearby.ts"
import { Empty, Spinner } from "@/core/ui/kit.ts"
import type { DrawerAnswer, DrawerJob } from "./pdf-drawer.worker.ts"
import css from "./pdf-pages.module.css"

interface Props {
  blob: Blob
  /** 1: as wide as the window. */
  zoom: number
}

export const PDF_PAGE_LIMIT = 50
/** Some phones draw nothing at all on a larger canvas. */
const MOST_PIXELS = 2 ** 24

/** To open a file, and to draw a page. One that takes longer would go on filling the memory. */
const PATIENCE_MS = 60_000

type Opened = Extract<DrawerAnswer, { count: number }> & { drawer: Worker }

const order = (drawer: Worker, job: DrawerJob) => drawer.postMessage(job)

/** The pages of a PDF below one another. */
export function PdfPages({ blob, zoom }: Props) {
  const [opened, setOpened] = useState<Opened>()
  const [failed, setFailed] = useState(false)
  const list = useRef<HTMLDivElement>(null)
  const zoomBefore = useRef(zoom)

  useEffect(() => {
    if (failed) return
    const drawer = new Worker(new URL("./pdf-drawer.worker.ts", import.meta.url), { type: "module" })
    const fail = () => setFailed(true)
    let timer = 0
    drawer.onerror = fail
    drawer.onmessage = ({ data }: MessageEvent<DrawerAnswer>) => {
      if ("error" in data) fail()
      if ("count" in data) setOpened({ ...data, drawer })
      if (!("isBusy" in data)) return
      clearTimeout(timer)
      if (data.isBusy) timer = window.setTimeout(fail, PATIENCE_MS)
    }
    order(drawer, { file: blob, pageLimit: PDF_PAGE_LIMIT })
    return () => {
      clearTimeout(timer)
      // Whatever it is drawing, and all that the file takes, ends with it.
      drawer.terminate()
    }
  }, [blob, failed])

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
  const { sizes, count, drawer } = opened
  return (
    <div ref={list} className={css.list}>
      <div className={css.pages} style={{ "--zoom": zoom } as CSSProperties}>
        {sizes.map((size, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a page is its number
          <Page key={index} number={index + 1} size={size} drawer={drawer} zoom={zoom} />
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

interface PageProps {
  number: number
  size: Opened["sizes"][number]
  drawer: Worker
  zoom: number
}

/** Drawn only near the screen: fifty large pages together take more memory than a device has. */
function Page({ number, size: { width, height }, drawer, zoom }: PageProps) {
  const box = useRef<HTMLDivElement>(null)
  const isNear = useNearby(box, 300, `.${css.list}`)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the zoom changes the width of the box
  useEffect(() => {
    const sheet = box.current!
    if (!isNear) {
      sheet.replaceChildren()
      return order(drawer, { page: number, scale: 0 })
    }
    const wanted = (sheet.clientWidth / width) * Math.min(2, devicePixelRatio || 1)
    const scale = Math.min(wanted, Math.sqrt(MOST_PIXELS / (width * height)))
    const show = ({ data }: MessageEvent<DrawerAnswer>) => {
      if (!("picture" in data) || data.page !== number || data.scale !== scale) return
      const { picture } = data
      const canvas = document.createElement("canvas")
      Object.assign(canvas, { width: picture.width, height: picture.height })
      canvas.getContext("2d")!.drawImage(picture, 0, 0)
      picture.close()
      // Until then the coarser picture of the page stays.
      sheet.replaceChildren(canvas)
    }
    drawer.addEventListener("message", show)
    order(drawer, { page: number, scale })
    return () => drawer.removeEventListener("message", show)
  }, [isNear, zoom, drawer, number, width, height])

  return <div ref={box} className={css.page} style={{ aspectRatio: `${width} / ${height}` }} />
}
