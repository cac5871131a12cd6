import { expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { MEDIA_CONFIG } from "@/core/media/media-config.ts"
import {
  canvasToBlob,
  compressImage,
  compressPhoto,
  drawScaled,
  loadBitmap,
  makeImageThumb,
} from "@/core/media/pictures.ts"
import { recorderMime } from "@/core/media/recorder-mime.ts"
import { makeVideoThumb, reencodeVideo } from "@/core/media/videos.ts"
import clip from "../../../../tests/fakes/clip.mp4"
import { prepareMedia } from "./prepare-media.ts"
import { foldWave, waveformOf } from "./waveform.ts"

function paint(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas")
  Object.assign(canvas, { width, height })
  const context = canvas.getContext("2d")!
  context.fillStyle = "red"
  context.fillRect(0, 0, width / 2, height)
  return canvas
}

/** As a phone held upright writes it: the picture lies on its side, and a mark says so. */
async function turnedPhoto(width: number, height: number): Promise<File> {
  const jpeg = new Uint8Array(await (await canvasToBlob(paint(width, height), "image/jpeg", 0.9)).arrayBuffer())
  const exif = [0xff, 0xe1, 0, 34, ..."Exif\0\0MM\0*"].map((part) =>
    typeof part === "string" ? part.charCodeAt(0) : part,
  )
  const directory = [0, 0, 0, 8, 0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0]
  return new File([jpeg.slice(0, 2), new Uint8Array([...exif, ...directory]), jpeg.slice(2)], "IMG.1.JPG", {
    type: "image/jpeg",
  })
}

test("photos become small and upright, and keep their name", async () => {
  const photo = await prepareMedia(await turnedPhoto(3000, 1500))
  expect(photo).toMatchObject({ kind: "image", name: "IMG.1.webp", mime: "image/webp", w: 960, h: 1920 })
  const { width, height, release } = await loadBitmap(photo.blob)
  release()
  expect([width, height]).toEqual([960, 1920])

  const avatar = await compressPhoto(await turnedPhoto(300, 100), { maxDim: 60, jpeg: true })
  expect([avatar.name, avatar.type]).toEqual(["photo.jpg", "image/jpeg"])
  expect(await makeImageThumb(await turnedPhoto(300, 100))).toMatch(/^data:image\/jpeg;base64,/)
})

test("what would not get smaller or would break goes out as it is", async () => {
  const tiny = await canvasToBlob(paint(2, 2), "image/png", 1)
  expect(await compressImage(tiny)).toMatchObject({ blob: tiny, mime: "image/png", w: 2, h: 2 })
  // But nobody learns from it where it was taken.
  const photo = await compressImage(new Blob([tiny, "Exif"], { type: "image/png" }))
  expect([photo.mime, await photo.blob.text()]).toEqual(["image/webp", expect.not.stringContaining("Exif")])
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path d="M0 0h9v9"/></svg>'
  const { mime } = await compressImage(new Blob([drawing], { type: "image/svg+xml" }), { jpeg: true })
  expect(mime).toBe("image/jpeg")
  const gif = new File(["GIF89a"], "кот.gif", { type: "image/gif" })
  expect(await prepareMedia(gif)).toMatchObject({ blob: gif, name: "кот.gif", w: null })
  const unknown = new File(["?"], "фото.heic", { type: "image/heic" })
  expect(await prepareMedia(unknown)).toMatchObject({ blob: unknown, kind: "file", mime: "image/heic" })
})

test("transparency turns white, not black, where JPEG is asked for", async () => {
  const { blob } = await compressImage(await canvasToBlob(paint(80, 80), "image/png", 1), { jpeg: true, maxDim: 40 })
  const bitmap = await loadBitmap(blob)
  const [red, green] = drawScaled(bitmap.source, 40, 40).getContext("2d")!.getImageData(35, 20, 1, 1).data
  expect(Math.min(red!, green!)).toBeGreaterThan(240)
})

test("a large video is played into a smaller one, with its sound; a small one stays", async () => {
  // Browsers keep a page silent until somebody touches it.
  await userEvent.click(document.body)
  // The better format takes more than a busy machine has while the clip plays.
  const supports = MediaRecorder.isTypeSupported
  vi.spyOn(MediaRecorder, "isTypeSupported").mockImplementation((type) => !type.includes("vp9") && supports(type))
  const video = new File([await (await fetch(clip)).blob()], "клип.mp4", { type: "video/mp4" })
  expect(await prepareMedia(video)).toMatchObject({ blob: video, kind: "video", name: "клип.mp4" })
  const home = "+55.7558+037.6173+150.000/"
  const { blob: shared } = await prepareMedia(new File([video, home, "+1.5"], "дом.mov", { type: "video/quicktime" }))
  const end = await shared.slice(video.size).text()
  expect([shared.type, end]).toEqual(["video/quicktime", "+00.0000+000.0000+000.000/+1.5"])
  const thumb = await makeVideoThumb(video)
  expect(thumb).toMatchObject({ w: 960, h: 540 })
  expect(thumb.thumb).toMatch(/^data:image\/jpeg/)

  Object.assign(MEDIA_CONFIG, { videoReencodeAboveMb: 0, videoBitrate: 200_000 })
  const steps: number[] = []
  const reencode = () => reencodeVideo(video, { onProgress: (done) => steps.push(done) })
  // A machine too busy to encode one picture while the clip plays leaves it as it was.
  const { blob, mime } = await vi.waitUntil(
    async () => {
      const made = await reencode()
      return made.blob !== video && made
    },
    { timeout: 250_000 },
  )
  expect(mime).toBe(recorderMime("video").split(";")[0])
  expect(blob.size).toBeLessThan(video.size)
  expect(await makeVideoThumb(blob)).toMatchObject({ w: 720, h: 405 })
  expect(Math.max(...(await waveformOf(blob)))).toBe(100)
  expect(steps.length).toBeGreaterThan(0)
  expect(steps.every((done) => done >= 0 && done <= 1)).toBe(true)

  // Behind another tab nothing is drawn: it waits to be seen, or it would be a still with sound.
  const hidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true)
  const pause = vi.spyOn(MediaRecorder.prototype, "pause")
  const waiting = reencode()
  await vi.waitFor(() => expect(pause).toHaveBeenCalled())
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event("visibilitychange"))
  await waiting

  const stop = new AbortController()
  const stopped = reencodeVideo(video, { signal: stop.signal })
  stop.abort(new Error("Отправка отменена"))
  await expect(stopped).rejects.toThrow("Отправка отменена")
}, 300_000)

test("a waveform shows where it is loud", async () => {
  const rate = 8000
  const samples = Int16Array.from({ length: rate }, (_, i) => (i < rate / 2 ? 0 : Math.sin(i) * 20_000))
  const header = new DataView(new ArrayBuffer(44))
  const text = (at: number, word: string) => {
    for (let i = 0; i < word.length; i++) header.setUint8(at + i, word.charCodeAt(i))
  }
  text(0, "RIFF")
  header.setUint32(4, 36 + samples.byteLength, true)
  text(8, "WAVEfmt ")
  header.setUint32(16, 16, true)
  header.setUint16(20, 1, true)
  header.setUint16(22, 1, true)
  header.setUint32(24, rate, true)
  header.setUint32(28, rate * 2, true)
  header.setUint16(32, 2, true)
  header.setUint16(34, 16, true)
  text(36, "data")
  header.setUint32(40, samples.byteLength, true)
  const wave = await waveformOf(new Blob([header, samples]))
  expect(wave).toHaveLength(36)
  expect(Math.max(...wave.slice(0, 16))).toBeLessThan(10)
  expect(Math.min(...wave.slice(19))).toBeGreaterThan(90)
  expect(await waveformOf(new Blob(["?"]))).toEqual([])
  expect(foldWave(new Array(100).fill(0.001))).toEqual(new Array(36).fill(0))
})
