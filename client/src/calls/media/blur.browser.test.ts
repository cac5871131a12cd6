import { expect, test, vi } from "vitest"
import person from "../../../../tests/fakes/person.jpg?url"
import { loadSegmenter } from "../shared/segmenter.ts"
import { blurCameraTrack } from "./blur.ts"

const load = window.fetch.bind(window)
let arrived: Promise<unknown> = Promise.resolve()
// The mirrors of a test have no files beside the service.
vi.spyOn(window, "fetch").mockImplementation(async (address, init) => {
  const { pathname } = new URL(String(address), location.href)
  if (!pathname.startsWith("/ml/")) return load(address, init)
  await arrived
  return load(pathname, init)
})
// A broken segmenter complains of every frame.
vi.spyOn(console, "error").mockImplementation(() => {})

/** Somebody in front of a striped wall. */
async function openCamera(): Promise<MediaStreamTrack> {
  const photo = await createImageBitmap(await (await load(person)).blob())
  const canvas = Object.assign(document.createElement("canvas"), { width: 1280, height: 720 })
  const context = canvas.getContext("2d")!
  const track = canvas.captureStream(15).getVideoTracks()[0]!
  const draw = () => {
    for (let x = 0; x < 1280; x += 20) {
      context.fillStyle = x % 40 ? "#222" : "#ddd"
      context.fillRect(x, 0, 20, 720)
    }
    context.drawImage(photo, 280, 0, 720, 720)
  }
  draw()
  const timer = setInterval(() => (track.readyState === "live" ? draw() : clearInterval(timer)), 60)
  return track
}

/** How much neighbours differ in the room and in the face. */
async function watch(track: MediaStreamTrack) {
  const video = Object.assign(document.createElement("video"), { muted: true, srcObject: new MediaStream([track]) })
  await video.play()
  const canvas = Object.assign(document.createElement("canvas"), { width: 640, height: 360 })
  const context = canvas.getContext("2d", { willReadFrequently: true })!
  const detailAt = (x: number, y: number) => {
    const { data } = context.getImageData(x, y, 60, 60)
    return data.reduce((sum, value, i) => sum + (i < 4 ? 0 : Math.abs(value - data[i - 4]!)), 0) / data.length
  }
  return () => {
    context.drawImage(video, 0, 0, 640, 360)
    return { room: detailAt(20, 20), face: detailAt(290, 100) }
  }
}

test("the room is blurred and the person isn't, also after the segmenter broke", async () => {
  const camera = await openCamera()
  const plain = await watch(camera)
  const blurred = await blurCameraTrack(camera)
  const sent = await watch(blurred)
  const shows = () => {
    const [before, after] = [plain(), sent()]
    return { room: after.room > before.room / 4, face: after.face > before.face / 2 }
  }
  await expect.poll(shows).toEqual({ room: false, face: true })
  expect(blurred.getSettings()).toMatchObject({ width: 640, height: 360 })

  let arrive = () => {}
  arrived = new Promise<void>((resolve) => {
    arrive = resolve
  })
  const segmenter = await loadSegmenter("VIDEO")
  expect(() => segmenter.segmentForVideo(document.createElement("canvas"), 1)).toThrow()
  // Whoever moves would leave the last outline open.
  await expect.poll(shows).toEqual({ room: false, face: false })
  arrive()
  await expect.poll(shows).toEqual({ room: false, face: true })

  expect(blurred.__release()).toBe(camera)
  expect([blurred.readyState, camera.readyState]).toEqual(["ended", "live"])
  camera.stop()
})
