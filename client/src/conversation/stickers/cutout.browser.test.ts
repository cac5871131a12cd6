/*
 * Runs cutoutPerson in a browser on JPEGs drawn from one portrait, with fetch replaced for the
 * whole file. Replies from /ml/ pass through change, which the first test swaps and then puts back
 * before it goes on. That test walks through two failing loads to a success, so its steps depend
 * on their order; the second checks the size and opacity of a cut and the two refusals.
 */
import { expect, test, vi } from "vitest"
import { blurErrorText, canSegment } from "@/calls/shared/segmenter.ts"
import { drawScaled, loadBitmap } from "@/core/media/pictures.ts"
import person from "../../../../tests/fakes/person.jpg?url"
import { cutoutPerson } from "./cutout.ts"

const load = window.fetch.bind(window)
let change = async (response: Response) => response
// The mirrors of a test have no files beside the service.
vi.spyOn(window, "fetch").mockImplementation((address, init) => {
  // Only the path is kept for /ml/, so a request to another host ends at the page's own origin.
  const { pathname } = new URL(String(address), location.href)
  return pathname.startsWith("/ml/") ? load(pathname, init).then(change) : load(address, init)
})

/** The photo of a person, that many pixels large, on an empty wall. */
async function photo(width: number, height: number, side: number, [x, y] = [0, 0]): Promise<Blob> {
  const { source } = await loadBitmap(await (await fetch(person)).blob())
  const canvas = Object.assign(document.createElement("canvas"), { width, height })
  const context = canvas.getContext("2d")!
  context.fillStyle = "#cfc8be"
  context.fillRect(0, 0, width, height)
  context.drawImage(source, x, y, side, side)
  return new Promise((resolve) => canvas.toBlob((blob) => resolve(blob!), "image/jpeg", 0.9))
}

test("only the segmenter that was built runs, and a failed load is tried again", async () => {
  expect(canSegment()).toBe(true)
  const portrait = await photo(600, 400, 400)
  const asBuilt = change
  // One more space is enough to make each /ml/ reply differ from the built file.
  change = async (response) => new Response(`${await response.text()} `)
  const failure = async () => blurErrorText(await cutoutPerson(portrait).catch((reason) => reason), "вырезанием фона")
  expect(await failure()).toMatch(/^Не удалось загрузить модуль обработки/)
  change = asBuilt
  // Script elements fail at once and are not attached, which tests a second way for the load to
  // break.
  const scripts = vi.spyOn(document.body, "appendChild").mockImplementation((script) => {
    script.dispatchEvent(new Event("error"))
    return script
  })
  expect(await failure()).toMatch(/^Не удалось загрузить модуль обработки/)
  scripts.mockRestore()
  // The same call now succeeds, so neither failure was remembered.
  expect((await cutoutPerson(portrait)).type).toBe("image/png")
})

test("a person is cut out of a photo, and nothing else", async () => {
  const cut = await loadBitmap(await cutoutPerson(await photo(2000, 1500, 1200, [0, 300])))
  // Worked on at half the size; she takes 614 of its pixels, and a margin on the right.
  expect(cut.width).toBeGreaterThan(600)
  // 1200 * 1024 / 2000 is 614, and 4 % of that adds about 25 on the right; the left margin is cut
  // off by the photo's edge.
  expect(cut.width).toBeLessThan(660)
  const context = drawScaled(cut.source, cut.width, cut.height).getContext("2d")!
  const opacity = (x: number, y: number) => context.getImageData(x * cut.width, y * cut.height, 1, 1).data[3]
  // The wall left and right of her, her face, her arm.
  expect([opacity(0.02, 0.02), opacity(0.98, 0.02), opacity(0.45, 0.3), opacity(0.4, 0.8)]).toEqual([0, 0, 255, 255])

  // At 60 pixels she covers about 31 by 31 of 1024 by 768, some 0.1 % and below the least share of
  // 1 %.
  await expect(cutoutPerson(await photo(2000, 1500, 60))).rejects.toThrow("стикер из фото вырезает только людей")
  await expect(cutoutPerson(new Blob(["text"]))).rejects.toThrow("Не удалось открыть картинку")
})
