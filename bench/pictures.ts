/*
 * Measures how smoothly a chat full of photos scrolls, against a bare list with the same photos.
 * The chat is first loaded back to its first picture and left until the network is quiet, so that
 * fetching doesn't disturb the frames. Both lists are then scrolled by the same steps, and the
 * shares of late frames are compared.
 */
import type { Page } from "playwright"
import { closeChat, MESSAGE, openChat } from "./chat.ts"
import type { Figure } from "./figures.ts"
import type { Stage } from "./stage.ts"
import { PICTURES } from "./world.ts"

const LIST = "[role=log]"
/** Of the list's height, in each frame: 8,000 pixels a second. */
const FLING = 0.18
/**
 * Upper limit of a run. In a list 700 px high a step is 126 px, so 1,500 frames cover 189,000 px.
 */
const FRAMES = 1500

/** The same pictures in a list that does nothing else. */
async function barePictures(page: Page, photos: Stage["world"]["photos"]): Promise<void> {
  await page.goto("about:blank")
  await page.setContent(
    `<div role="log" style="display: flex; flex-direction: column-reverse; height: 700px; overflow: auto"></div>`,
  )
  // Arguments of `evaluate` are serialised, so the photos travel as base64 and become blobs again
  // in the page.
  const files = photos.map(({ bytes }) => Buffer.from(bytes).toString("base64"))
  await page.evaluate(
    async ({ files, count }) => {
      const photos = await Promise.all(
        files.map(async (file) => (await fetch(`data:image/jpeg;base64,${file}`)).blob()),
      )
      const box = document.querySelector("[role=log]")!
      for (let n = 0; n < count; n++) {
        const picture = Object.assign(new Image(), { loading: "lazy", decoding: "async" })
        // The fixed size keeps the layout still while pictures load. With margins one takes 254
        // px, so 2,000 of them are taller than the run is long.
        picture.style.cssText = "flex: none; width: 273px; height: 250px; margin: 2px; object-fit: cover"
        picture.src = URL.createObjectURL(photos[n % photos.length]!)
        box.append(picture)
      }
    },
    { files, count: PICTURES },
  )
}

export async function measurePictures({ anna: page, open, world }: Stage): Promise<Figure[]> {
  const late = (frames: number[]) => (100 * frames.filter((frame) => frame > 17.5).length) / frames.length
  const scroll = (page: Page) =>
    page.evaluate(([list, part, most]) => probe.scrollFrames(list, part, most), [LIST, FLING, FRAMES] as const)

  await page.goto("/")
  await openChat(page, world.pictureChat)
  await page.locator(MESSAGE).last().getByRole("button").first().click()
  await page.locator(`#msg-${world.firstPicture}`).waitFor({ timeout: 120_000 })
  // Each is fetched once, whether it is seen or not.
  await page.waitForLoadState("networkidle", { timeout: 600_000 })
  await page.getByTitle("Вниз").click()
  await page.waitForTimeout(1000)

  const photos = late(await scroll(page))
  await closeChat(page)

  // Opened after the chat was measured, so the two lists don't compete.
  const bare = await open()
  await barePictures(bare, world.photos)
  const floor = late(await scroll(bare))
  await bare.context().close()
  return [
    {
      what: "fling through a chat of 2,000 photos: frames later than 17 ms",
      value: photos,
      unit: "%",
      floor: { what: "the same photos in a bare list", value: floor },
      goal: { at: 5, of: "difference" },
    },
  ]
}
