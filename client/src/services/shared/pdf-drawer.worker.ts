import type { PDFDocumentProxy, RenderTask } from "pdfjs-dist"
import * as pdf from "pdfjs-dist/legacy/build/pdf.mjs"
import PdfWorker from "pdfjs-dist/legacy/build/pdf.worker.mjs?worker"
import { runSerial } from "@/core/base/async.ts"

// A small file can ask for hours of drawing, much of it in single steps that nobody can interrupt: here they hold up
// nothing, and end with the worker.

/** `scale`: of the page's own size; 0 when it isn't seen any more. */
type PageJob = { page: number; scale: number }
export type DrawerJob = { file: Blob; pageLimit: number } | PageJob

export type DrawerAnswer =
  /** The pages up to the limit, and how many there are. */
  | { sizes: { width: number; height: number }[]; count: number }
  | (PageJob & { picture: ImageBitmap })
  | { isBusy: boolean }
  | { error: string }

/** Of a picture in it. A scan of a whole sheet has half as many. */
const maxImageSize = 2 ** 26
/** Of all that lies over one another on a page: 512 MB. The largest page has an eighth of them. */
const MOST_PIXELS = 2 ** 27

interface Sheet {
  canvas: OffscreenCanvas
  context: OffscreenCanvasRenderingContext2D
}

let pixels = 0

class CanvasFactory {
  create(width: number, height: number): Sheet {
    const canvas = new OffscreenCanvas(0, 0)
    const sheet = { canvas, context: canvas.getContext("2d", { willReadFrequently: true })! }
    this.reset(sheet, width, height)
    return sheet
  }
  reset({ canvas }: Sheet, width: number, height: number) {
    pixels += width * height - canvas.width * canvas.height
    if (pixels > MOST_PIXELS) throw new Error("The page has too many layers")
    Object.assign(canvas, { width, height })
  }
  destroy(sheet: Sheet) {
    this.reset(sheet, 0, 0)
  }
}

type Levels = ArrayLike<number>
/** The next picture is a mask: how far each of its dots lets through what lies below. */
let opacityOf: ((red: number, green: number, blue: number, alpha: number) => number) | undefined

/** Only pages have filters, and of these not in all browsers. Without any, soft shadows would be grey boxes. */
class FilterFactory {
  addFilter = () => "none"
  addAlphaFilter(levels: Levels) {
    opacityOf = (_red, _green, _blue, alpha) => levels[alpha]!
    return "none"
  }
  addLuminosityFilter(levels?: Levels) {
    opacityOf = (red, green, blue) => {
      const level = Math.round(0.3 * red + 0.59 * green + 0.11 * blue)
      return levels?.[level] ?? level
    }
    return "none"
  }
  destroy() {}
}

const { drawImage } = OffscreenCanvasRenderingContext2D.prototype
OffscreenCanvasRenderingContext2D.prototype.drawImage = function (image: CanvasImageSource, ...place: number[]) {
  const opacity = opacityOf
  if (!opacity) return Reflect.apply(drawImage, this, [image, ...place])
  opacityOf = undefined
  const [x, y, width, height, toX, toY] = place as [number, number, number, number, number, number]
  const part = (image as OffscreenCanvas).getContext("2d")!.getImageData(x, y, width, height)
  const { data } = part
  for (let at = 0; at < data.length; at += 4) {
    data[at + 3] = opacity(data[at]!, data[at + 1]!, data[at + 2]!, data[at + 3]!)
  }
  const mask = new OffscreenCanvas(width, height)
  mask.getContext("2d")!.putImageData(part, 0, 0)
  Reflect.apply(drawImage, this, [mask, toX, toY])
}

const port = new PdfWorker()
port.onerror = () => answer({ error: "Its script can't be had" })
// The library types its own option wrongly.
const parser = new pdf.PDFWorker({ port: port as never })
let file: PDFDocumentProxy
/** The scale in which each page is wanted last. */
const wanted = new Map<number, number>()
let running: { page: number; task: RenderTask } | undefined

const inTurn = runSerial()
const answer = (data: DrawerAnswer, transfer: Transferable[] = []) => self.postMessage(data, { transfer })
const folder = (name: string) => new URL(`/pdf/${name}/`, location.href).href

async function open(blob: Blob, pageLimit: number) {
  const { fonts } = self as { fonts?: unknown }
  const options = {
    data: new Uint8Array(await blob.arrayBuffer()),
    worker: parser,
    isEvalSupported: false,
    maxImageSize,
    // Pictures stay packed until they are drawn.
    isOffscreenCanvasSupported: false,
    useWorkerFetch: true,
    wasmUrl: folder("wasm"),
    standardFontDataUrl: folder("fonts"),
    ownerDocument: { fonts } as never,
    disableFontFace: !fonts,
    CanvasFactory,
    FilterFactory,
  }
  file = await pdf.getDocument(options).promise
  const numbers = Array.from({ length: Math.min(file.numPages, pageLimit) }, (_, index) => index + 1)
  const pages = await Promise.all(numbers.map((number) => file.getPage(number)))
  const sizes = pages.map((page) => {
    const { width, height } = page.getViewport({ scale: 1 })
    return { width, height }
  })
  answer({ sizes, count: file.numPages })
}

async function draw({ page: number, scale }: PageJob) {
  if (wanted.get(number) !== scale) return
  const page = await file.getPage(number)
  if (!scale) return void page.cleanup()
  pixels = 0
  const viewport = page.getViewport({ scale })
  const canvas = new OffscreenCanvas(Math.floor(viewport.width), Math.floor(viewport.height))
  const task = page.render({ canvas: canvas as never, viewport })
  running = { page: number, task }
  await task.promise.finally(() => {
    running = undefined
  })
  const picture = canvas.transferToImageBitmap()
  answer({ page: number, scale, picture }, [picture])
}

async function run(job: DrawerJob) {
  await parser.promise
  answer({ isBusy: true })
  try {
    await ("file" in job ? open(job.file, job.pageLimit) : draw(job))
  } catch (error) {
    if (!(error instanceof pdf.RenderingCancelledException)) answer({ error: (error as Error).message })
  }
  answer({ isBusy: false })
}

self.onmessage = ({ data }: MessageEvent<DrawerJob>) => {
  if ("page" in data) {
    wanted.set(data.page, data.scale)
    if (running?.page === data.page) running.task.cancel()
  }
  void inTurn(() => run(data))
}
