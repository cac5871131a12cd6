/*
 * Runs the capture of microphone and camera in a real browser, with made-up devices in place of
 * real ones. `getUserMedia` is a spy that each test sets to give tracks or to fail, and `begin`
 * records what the capture sends and shows. The blur is replaced by a marked clone, so a test can
 * tell by identity whether a bare camera track went out. The tests share `loading` and `blurred`.
 */
import { expect, test, vi } from "vitest"
import { userEvent } from "vitest/browser"
import { raise } from "@/core/base/window-events.ts"
import { setNoiseSuppression } from "../shared/noise-suppression.ts"
import { getCallMedia } from "./call-media.ts"
import { createCapture } from "./capture.ts"

// What finds the person is heavy, and tested beside it.
vi.mock("../shared/segmenter.ts", () => ({ loadSegmenter: () => loading }))
// `vi.mock` is lifted above the imports, yet `blurred` and `loading` are declared further down.
// That works because they are read inside functions which run later, not while the mock is built.
vi.mock("./blur.ts", () => ({
  isBlurred: (track?: MediaStreamTrack) => track !== undefined && blurred.has(track),
  async blurCameraTrack(camera: MediaStreamTrack) {
    await loading
    // A clone is a track of its own, so the bare camera is not in `blurred` though both give the
    // same picture.
    const track = Object.assign(camera.clone(), { __release: () => camera })
    blurred.add(track)
    return track
  },
}))
const blurred = new Set<MediaStreamTrack>()
let loading: Promise<unknown> = Promise.resolve()

const openMicrophone = () => new AudioContext().createMediaStreamDestination().stream.getAudioTracks()[0]!
const openCamera = () => {
  const canvas = document.createElement("canvas")
  // Some browsers refuse to capture a canvas that has no context yet.
  canvas.getContext("2d")
  return canvas.captureStream().getVideoTracks()[0]!
}
const getUserMedia = vi.spyOn(navigator.mediaDevices, "getUserMedia")
const open = async ({ audio, video }: MediaStreamConstraints = {}) =>
  new MediaStream([...(audio ? [openMicrophone()] : []), ...(video ? [openCamera()] : [])])

/** What the others would hear and see. */
function begin(tracks: MediaStreamTrack[]) {
  setNoiseSuppression(false)
  getUserMedia.mockImplementation(open)
  // `sent` keeps each track that went out, in order; `now` keeps the last one by kind, with null
  // where sending has stopped.
  const sent: MediaStreamTrack[] = []
  const now: Record<string, MediaStreamTrack | null> = {}
  const shown: Record<string, unknown> = {}
  const capture = createCapture(new MediaStream(tracks), {
    async send(kind, track) {
      now[kind] = track
      if (track) sent.push(track)
    },
    show: (patch) => void Object.assign(shown, patch),
    publish() {},
  })
  return { capture, sent, now, shown }
}

test("a voice with a mask goes out with it also over the microphone that is plugged in later", async () => {
  const headset = openMicrophone()
  const { capture, sent, shown } = begin([headset])
  // Browsers make no sound before the first press.
  await userEvent.click(document.body)
  await capture.setVoiceMask("robot")
  const unmasked = [headset]
  // With no other microphone to be had, losing the headset must leave the voice muted, but the
  // chosen mask kept.
  getUserMedia.mockRejectedValue(new DOMException("", "NotFoundError"))
  headset.stop()
  headset.dispatchEvent(new Event("ended"))
  await vi.waitFor(() => expect(shown).toMatchObject({ muted: true, voiceMask: "robot" }))

  getUserMedia.mockImplementation(async (wish) => {
    const stream = await open(wish)
    unmasked.push(...stream.getAudioTracks())
    return stream
  })
  const before = sent.length
  capture.toggleMute()
  await vi.waitFor(() => expect(sent.length).toBeGreaterThan(before))
  // The headset and the one microphone opened by unmuting; a third would mean it was opened twice.
  expect(unmasked).toHaveLength(2)
  for (const track of [...sent, ...capture.tracks()]) expect(unmasked).not.toContain(track)
  expect(capture.tracks()[0]!.readyState).toBe("live")
  capture.close()
})

test("a room that was blurred shows neither after the camera was off nor in another camera", async () => {
  const { capture, sent } = begin([openMicrophone(), openCamera()])
  // Does something while the blur is still loading: `setBlur` is started but not awaited, and its
  // load hangs until `arrive` is called. The promise's callback runs at once, so `arrive` is the
  // real one by then.
  const blurWhile = async (something: () => unknown) => {
    let arrive = () => {}
    loading = new Promise<void>((done) => {
      arrive = done
    })
    const blurring = capture.setBlur(true)
    await something()
    arrive()
    await blurring
  }
  await blurWhile(() => capture.switchCamera())
  expect(blurred).toContain(capture.camera())
  await capture.setBlur(false)
  expect(blurred).not.toContain(capture.camera())
  // The app goes to the background before the blur is ready, and on return the camera must be
  // blurred all the same.
  await blurWhile(() => raise("app:state", { isActive: false }))
  raise("app:state", { isActive: true })
  await vi.waitFor(() => expect(blurred).toContain(capture.camera()))
  // From here on, each video track sent, whether from the camera added again or the one switched
  // to, has to be a blurred one.
  const before = sent.length
  await capture.dropCamera()
  await capture.addCamera()
  await capture.switchCamera()
  expect(sent.length).toBeGreaterThan(before)
  for (const track of sent.slice(before)) expect(blurred).toContain(track)
  capture.close()
})

test("a camera that is switched off films no more, and comes back as the same one", async () => {
  const { capture, now } = begin([openMicrophone(), openCamera()])
  const last = capture.camera()!
  // The canvas track is given an id, so that the wish for this very camera can be checked below.
  last.getSettings = () => ({ deviceId: "back" })
  // Not awaited on purpose: the camera has to be stopped, and null sent, before the call first
  // yields.
  capture.toggleCam()
  expect([last.readyState, now.video]).toEqual(["ended", null])
  await capture.toggleCam()
  expect(getUserMedia).toHaveBeenLastCalledWith({
    audio: false,
    video: expect.objectContaining({ deviceId: { exact: "back" } }),
  })
  expect(now.video?.readyState).toBe("live")
  capture.close()
})

test("a camera that is unplugged gives way to the next one; where there is none, nobody sees its last picture", async () => {
  const { capture, now, shown } = begin([openMicrophone(), openCamera()])
  const unplug = () => {
    const camera = capture.camera()!
    // Stopping by code fires no event, so the "ended" that a pulled plug would bring is sent by
    // hand.
    camera.stop()
    camera.dispatchEvent(new Event("ended"))
  }
  unplug()
  await vi.waitFor(() => expect(now.video?.readyState).toBe("live"))
  // The first unplugging found a new camera; from now on none opens, so the second must end with
  // null sent.
  getUserMedia.mockRejectedValue(new DOMException("", "NotReadableError"))
  unplug()
  await vi.waitFor(() => expect(shown.camOff).toBe(true))
  expect(now.video).toBeNull()
  // A failed attempt rejects with the text for the user and leaves the camera shown as off, so it
  // can be tried again.
  await expect(capture.toggleCam()).rejects.toThrow("Микрофон или камера заняты другим приложением")
  expect(shown.camOff).toBe(true)
  getUserMedia.mockImplementation(open)
  await capture.toggleCam()
  expect(shown.camOff).toBe(false)
  expect(now.video?.readyState).toBe("live")
  capture.close()
})

// Both errors mean the camera is missing or held elsewhere, for which `getCallMedia` asks again
// for the voice alone. The fake fails whenever video is wanted, so that second request gets
// through.
test.for(["NotFoundError", "NotReadableError"])("a video call begins with the voice alone after a %s", async (name) => {
  setNoiseSuppression(false)
  getUserMedia.mockImplementation(async (wish) => {
    if (wish?.video) throw new DOMException("", name)
    return open(wish)
  })
  expect((await getCallMedia(true)).getTracks().map(({ kind }) => kind)).toEqual(["audio"])
})
