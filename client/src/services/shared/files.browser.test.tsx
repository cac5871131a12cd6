import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { render } from "vitest-browser-react"
import { scannedPdf } from "../../../../tests/fakes/scan.ts"
import type { ViewerFile } from "./deal-files.ts"
import { heicToJpeg } from "./deal-files.ts"
import { FileViewer } from "./file-viewer.tsx"

const open = (blob: Blob, rest: Partial<ViewerFile> = {}, onClose = () => {}) =>
  render(
    <FileViewer
      file={{ url: URL.createObjectURL(blob), blob, name: "Договор.PDF", mime: "", ...rest }}
      onClose={onClose}
    />,
  )
const canvases = () => [...document.querySelectorAll("canvas")]

test("a scan shows its picture; of a long one only the pages near the screen are drawn", async () => {
  await page.viewport(390, 780)
  await open(new Blob([scannedPdf(51)]))
  await expect.poll(() => canvases().length).toBeGreaterThan(0)
  const [first] = canvases() as [HTMLCanvasElement]
  const { data } = first.getContext("2d")!.getImageData(first.width / 2, first.height / 5, 1, 1)
  expect(data[0]).toBeLessThan(60)
  expect(canvases().length).toBeLessThan(6)
  await expect.element(page.getByText("Показаны первые 50 страниц из 51.")).toBeInTheDocument()

  // The last page is reached, and the first gives its memory back.
  const list = first.closest("[class*=list]")!
  list.scrollTo(0, list.scrollHeight)
  await expect.poll(() => first.isConnected).toBe(false)
  await expect.poll(() => canvases().length).toBeGreaterThan(0)

  await expect.element(page.getByTitle("Уменьшить")).toBeDisabled()
  const width = () => Math.max(...canvases().map((canvas) => canvas.width))
  const before = width()
  for (const _ of [1, 2, 3]) await page.getByTitle("Увеличить").click()
  await expect.element(page.getByTitle("Увеличить")).toBeDisabled()
  await expect.element(page.getByText("300%")).toBeVisible()
  await expect.poll(width).toBeGreaterThan(before * 2.8)
})

test("what is no PDF says so, and Escape closes the viewer", async () => {
  const onClose = vi.fn()
  await open(new Blob(["no pdf"]), {}, onClose)
  await expect.element(page.getByText(/^Не получилось показать PDF/)).toBeVisible()
  await userEvent.keyboard("{Escape}")
  expect(onClose).toHaveBeenCalledOnce()
})

test("only phone photos are converted, and what can't be is refused with advice", async () => {
  const png = new File(["?"], "чек.png", { type: "image/png" })
  expect(await heicToJpeg(png)).toBe(png)
  const canvas = new OffscreenCanvas(8, 6)
  canvas.getContext("2d")!.fillRect(0, 0, 8, 6)
  // The browser looks at the bytes: what it can open stands for a photo that it understands.
  const photo = await heicToJpeg(new File([await canvas.convertToBlob()], "IMG_1.HEIC"))
  expect([photo.name, photo.type]).toEqual(["IMG_1.jpg", "image/jpeg"])
  await expect(heicToJpeg(new File(["?"], "a.heif"))).rejects.toThrow("Фото в формате HEIC здесь не открыть")
})
