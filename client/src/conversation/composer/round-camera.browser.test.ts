import { afterEach, expect, test, vi } from "vitest"
import { createRoundCamera } from "./round-camera.ts"

const tracks: MediaStreamTrack[] = []
const running = () => tracks.filter(({ readyState }) => readyState === "live").length

afterEach(() => vi.restoreAllMocks())

test("one camera is on at a time, and none once the recorder is closed, however quickly it is pressed", async () => {
  vi.spyOn(navigator.mediaDevices, "getUserMedia").mockImplementation(async () => {
    const picture = document.createElement("canvas")
    picture.getContext("2d")!.fillRect(0, 0, 9, 9)
    const stream = picture.captureStream(30)
    tracks.push(...stream.getTracks())
    return stream
  })
  const camera = createRoundCamera(document.createElement("canvas"))
  await camera.open()
  await Promise.allSettled([camera.flip(), camera.flip()])
  expect([tracks.length, running()]).toEqual([3, 1])

  const turning = camera.flip().catch(() => {})
  await vi.waitFor(() => expect([tracks.length, running()]).toEqual([4, 1]))
  camera.close()
  await turning
  expect(running()).toBe(0)
})
