/*
 * Runs the file viewer in a real browser on PDFs built for each case, and the HEIC conversion on
 * small files. Canvases stand for drawn pages: the tests count them, measure them and read single
 * dots to tell whether a page was drawn properly. Drawing happens in a worker and takes an unknown
 * time, so its results are polled for.
 */
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { makePdf, pdfStream, scannedPdf } from "../../../../tests/fakes/scan.ts"
import type { ViewerFile } from "./deal-files.ts"
import { heicToJpeg } from "./deal-files.ts"
import { FileViewer } from "./file-viewer.tsx"

/**
 * The type is empty by default, so the viewer must recognise a PDF by its name, and in capitals
 * too.
 */
const open = (blob: Blob, rest: Partial<ViewerFile> = {}, onClose = () => {}) =>
  render(
    <FileViewer
      file={{ url: URL.createObjectURL(blob), blob, name: "Договор.PDF", mime: "", ...rest }}
      onClose={onClose}
    />,
  )
const canvases = () => [...document.querySelectorAll("canvas")]
/** Each viewer reads a library of 3 MB first: a busy machine takes its time. */
const drawn = () => expect.poll(() => canvases().length, { timeout: 100_000 })
/** Its colour at a part of the width and of the height. */
const dotOf = (canvas: HTMLCanvasElement, x: number, y: number) =>
  canvas.getContext("2d")!.getImageData(canvas.width * x, canvas.height * y, 1, 1).data

test("a scan shows its picture; of a long one only the pages near the screen are drawn", async () => {
  await page.viewport(390, 780)
  await open(new Blob([scannedPdf(51)]))
  await drawn().toBeGreaterThan(0)
  const [first] = canvases() as [HTMLCanvasElement]
  expect(dotOf(first, 1 / 2, 1 / 5)[0]).toBeLessThan(60)
  // Of the 50 pages that are laid out, only the few near the screen may hold a canvas.
  expect(canvases().length).toBeLessThan(6)
  await expect.element(page.getByText("Показаны первые 50 страниц из 51.")).toBeInTheDocument()

  // The last page is reached, and the first gives its memory back.
  const list = first.closest("[class*=list]")!
  list.scrollTo(0, list.scrollHeight)
  // A page that leaves the surroundings of the screen drops its canvas, so the element found
  // earlier is no longer in the document.
  await expect.poll(() => first.isConnected).toBe(false)
  await drawn().toBeGreaterThan(0)

  await expect.element(page.getByTitle("Уменьшить")).toBeDisabled()
  // The widest canvas counts, because after a zoom the coarser ones stay until their replacements
  // are drawn.
  const width = () => Math.max(...canvases().map((canvas) => canvas.width))
  const before = width()
  // Three presses go from 100% over 150% and 200% to 300%, the last step.
  for (const _ of [1, 2, 3]) await page.getByTitle("Увеличить").click()
  await expect.element(page.getByTitle("Увеличить")).toBeDisabled()
  await expect.element(page.getByText("300%")).toBeVisible()
  // The page must be drawn anew with more dots, not merely stretched; 2.8 instead of 3 leaves some
  // slack.
  await expect.poll(width).toBeGreaterThan(before * 2.8)
})

// Red is painted over blue through a mask that rises from 0 at the left edge to 1 at the right. At
// a tenth of the width, red is about 25 of 255 and blue about 230; at nine tenths it is the
// reverse. Were the mask ignored, both dots would have the same colour.
test("a soft shadow lets through what lies below it", async () => {
  const levels = "<< /FunctionType 2 /Domain [0 1] /C0 [0] /C1 [1] /N 1 >>"
  const fade = `<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 595 0] /Function ${levels} >>`
  const form = "/Type /XObject /Subtype /Form /BBox [0 0 595 842] /Group << /S /Transparency /CS /DeviceGray >>"
  const pdf = makePdf(
    "0 0 1 rg 0 0 595 842 re f /M gs 1 0 0 rg 0 0 595 842 re f",
    "/ExtGState << /M << /SMask << /S /Luminosity /G 5 0 R >> >> >>",
    [pdfStream(`${form} /Resources << /Shading << /F ${fade} >> >>`, "/F sh")],
  )
  await open(new Blob([pdf]))
  await drawn().toBe(1)
  const [left, right] = [0.1, 0.9].map((x) => dotOf(canvases()[0]!, x, 0.5))
  expect([left![0]! < 60, left![2]! > 200, right![0]! > 200, right![2]! < 60]).toEqual([true, true, true, true])
})

test("a page that takes for ever to draw holds up nothing, and can be left", async () => {
  const font =
    "/Type /Font /Subtype /Type3 /FontBBox [0 0 750 750] /FontMatrix [0.001 0 0 0.001 0 0] /CharProcs << /a 5 0 R >> /Encoding << /Differences [97 /a] >> /FirstChar 97 /LastChar 97 /Widths [1]"
  // Each letter fills 20,000 triangles and the page has 5,000 letters: a hundred million fills.
  const letter = `750 0 0 0 750 750 d1 ${"0 0 m 750 750 l 300 0 l f ".repeat(20_000)}`
  const endless = makePdf(`BT /T 300 Tf (${"a".repeat(5000)}) Tj ET`, `/Font << /T << ${font} >> >>`, [
    pdfStream("", letter),
  ])
  await open(new Blob([endless]), { name: "1.pdf" })
  await expect.element(page.getByText("100%")).toBeVisible()
  // The empty box of the page is there already, since the sizes arrive before any drawing.
  await expect.poll(() => document.querySelectorAll("[class*=pages] > div").length).toBe(1)
  const onClose = vi.fn()
  // The first viewer stays open and busy. The second has a worker of its own, so its page is drawn
  // all the same, and it is the only canvas.
  await open(new Blob([scannedPdf(1)]), { name: "2.pdf" }, onClose)
  await drawn().toBe(1)
  await userEvent.keyboard("{Escape}")
  expect(onClose).toHaveBeenCalledOnce()
})

test("what is no PDF says so, and Escape closes the viewer", async () => {
  const onClose = vi.fn()
  // The name still ends in .PDF, so the bytes reach the PDF reader, which fails on them.
  await open(new Blob(["no pdf"]), {}, onClose)
  await expect.element(page.getByText(/^Не получилось показать PDF/)).toBeVisible()
  await userEvent.keyboard("{Escape}")
  expect(onClose).toHaveBeenCalledOnce()
})

test("only phone photos are converted, and what can't be is refused with advice", async () => {
  const png = new File(["?"], "чек.png", { type: "image/png" })
  // The very same object comes back, not a copy.
  expect(await heicToJpeg(png)).toBe(png)
  const canvas = new OffscreenCanvas(8, 6)
  canvas.getContext("2d")!.fillRect(0, 0, 8, 6)
  // The browser looks at the bytes: what it can open stands for a photo that it understands.
  const photo = await heicToJpeg(new File([await canvas.convertToBlob()], "IMG_1.HEIC"))
  expect([photo.name, photo.type]).toEqual(["IMG_1.jpg", "image/jpeg"])
  // The ending alone marks it as a phone photo; its single byte can't be decoded.
  await expect(heicToJpeg(new File(["?"], "a.heif"))).rejects.toThrow("Фото в формате HEIC здесь не открыть")
})
