import { beforeEach, expect, test, vi } from "vitest"
import { render } from "vitest-browser-react"
import "@/core/ui/kit.ts"
import { loadBitmap } from "@/core/media/pictures.ts"
import { EmojiPanel } from "./emoji-panel.tsx"
import { normalizeSticker } from "./packs/normalize-sticker.ts"

beforeEach(() => localStorage.clear())

test("the next panel begins with the last 24 emoji, each of them once", async () => {
  localStorage.setItem("vm_emoji_recent", "{")
  const onEmoji = vi.fn()
  const first = await render(<EmojiPanel onEmoji={onEmoji} />)
  expect(first.getByRole("heading").first().element().textContent).toBe("Смайлы")
  expect(first.getByRole("tab").elements()).toEqual([])
  await expect.element(first.getByRole("heading", { name: "Разное" })).toBeInTheDocument()

  const buttons = first.getByRole("button").elements() as HTMLElement[]
  const picked = [...buttons.slice(0, 25), buttons[3]!]
  for (const button of picked) button.click()
  const emoji = picked.map((button) => button.textContent)
  expect(onEmoji.mock.calls.flat()).toEqual(emoji)
  await first.unmount()

  const next = await render(<EmojiPanel onEmoji={onEmoji} />)
  const recent = next.getByRole("heading", { name: "Недавние" }).element().parentElement!
  const kept = [...recent.querySelectorAll("button")].map((button) => button.textContent)
  expect(kept).toEqual([...new Set(emoji.toReversed())].slice(0, 24))
})

test("a picture becomes a sticker in the middle of a clear square", async () => {
  const small = new OffscreenCanvas(100, 50)
  const paint = small.getContext("2d")!
  paint.fillStyle = "red"
  paint.fillRect(0, 0, 100, 50)
  const bitmap = await loadBitmap(await normalizeSticker(await small.convertToBlob()))
  const canvas = document.createElement("canvas")
  Object.assign(canvas, { width: bitmap.width, height: bitmap.height })
  const context = canvas.getContext("2d", { willReadFrequently: true })!
  context.drawImage(bitmap.source, 0, 0)
  bitmap.release()
  expect([canvas.width, canvas.height]).toEqual([512, 512])
  const opacity = (y: number) => context.getImageData(256, y, 1, 1).data[3]
  expect([120, 136, 376, 392].map(opacity)).toEqual([0, 255, 255, 0])
  await expect(normalizeSticker(new Blob(["no picture"]))).rejects.toThrow("Не удалось открыть картинку")
})
