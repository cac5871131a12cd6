/*
 * Turns a live camera track into a canvas track in which the room is blurred and the person stays
 * sharp. A hidden video element plays the camera; a timer loop copies its picture into `frame`,
 * has the segmenter outline the person into `mask`, blurs the frame by shrinking it through a row
 * of canvases, and lays the cut-out person on top. The loop, the retry and both ways of stopping
 * share `isRunning`, which goes false once and stays so.
 */
import type { ImageSegmenter } from "@mediapipe/tasks-vision"
import { dropSegmenter, loadSegmenter, maskToCanvas } from "../shared/segmenter.ts"

const BLUR_MAX_WIDTH = 640
const BLUR_FPS = 24
/** An outline older than this may show the room of somebody who has moved. */
const STALE_MS = 1000

/** A camera's picture with everything but the person blurred. Stopping it stops the camera too. */
interface BlurredTrack extends MediaStreamTrack {
  __blur: true
  /** Ends the blur; returns the camera, which goes on. */
  __release(): MediaStreamTrack
}

export const isBlurred = (track: MediaStreamTrack | null | undefined): track is BlurredTrack =>
  (track as Partial<BlurredTrack> | undefined)?.__blur === true

type Picture = HTMLCanvasElement | HTMLVideoElement

/**
 * Setting a canvas's width or height wipes it even when the value is the same, so an unchanged
 * size is left alone; otherwise `output` would go blank before each frame.
 */
const sizeTo = (canvas: HTMLCanvasElement, width: number, height: number) => {
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
}

/**
 * "copy" replaces all pixels, transparent ones included, so nothing of the frame before shines
 * through.
 */
const draw = (canvas: HTMLCanvasElement, picture: Picture, how: GlobalCompositeOperation = "copy") => {
  const context = canvas.getContext("2d")!
  context.globalCompositeOperation = how
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
}

export async function blurCameraTrack(camera: MediaStreamTrack): Promise<BlurredTrack> {
  let segmenter: ImageSegmenter | null = await loadSegmenter("VIDEO")
  const video = document.createElement("video")
  video.muted = video.playsInline = true
  // Browsers don't play what is nowhere in the page.
  video.style.cssText = "position:fixed;top:0;left:0;width:2px;height:2px;opacity:0;pointer-events:none"
  video.srcObject = new MediaStream([camera])
  document.body.append(video)
  video.play().catch(() => {})

  const [output, person, frame, mask, ...pyramid] = Array.from({ length: 9 }, () =>
    document.createElement("canvas"),
  ) as [HTMLCanvasElement, HTMLCanvasElement, HTMLCanvasElement, HTMLCanvasElement, ...HTMLCanvasElement[]]
  let isRunning = true
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastAt = 0
  let outlinedAt = performance.now()

  const size = () => {
    // The video's width is 0 until its metadata is there, hence the stand-by size. A 1280x720
    // camera gives scale 0.5, so 640x360, and a pyramid from 320x180 down to 20x11.
    const [width, height] = video.videoWidth ? [video.videoWidth, video.videoHeight] : [640, 480]
    const scale = Math.min(1, BLUR_MAX_WIDTH / width)
    const [w, h] = [Math.round(width * scale), Math.round(height * scale)]
    for (const canvas of [output, person, frame]) sizeTo(canvas, w, h)
    pyramid.forEach((canvas, i) => {
      const part = 2 ** (i + 1)
      sizeTo(canvas, Math.max(4, Math.round(w / part)), Math.max(4, Math.round(h / part)))
    })
  }

  /** One frame with an older time ends a segmenter for good: it is made anew, and until then all is blurred. */
  const renew = () => {
    // Without a segmenter `outline` returns at once, and with an empty mask `person` stays
    // transparent, so the blurred picture alone goes out.
    segmenter = null
    mask.getContext("2d")?.clearRect(0, 0, mask.width, mask.height)
    dropSegmenter("VIDEO")
    loadSegmenter("VIDEO").then(
      (next) => {
        segmenter = next
        // The new segmenter gets a full second of its own before it counts as stale.
        outlinedAt = performance.now()
      },
      () => {
        if (isRunning) timer = setTimeout(renew, 5000)
      },
    )
  }

  const outline = () => {
    if (!segmenter) return
    const now = performance.now()
    try {
      // Times must rise with each call: if the clock still reads 500 after a frame at 500, this
      // one gets 501.
      lastAt = Math.max(lastAt + 1, now)
      if (maskToCanvas(segmenter.segmentForVideo(frame, lastAt), mask)) outlinedAt = now
    } catch {
      // The outline of before serves for a moment.
    }
    if (now - outlinedAt > STALE_MS) renew()
  }

  const drawFrame = () => {
    size()
    draw(frame, video)
    outline()
    let above: HTMLCanvasElement = frame
    for (const canvas of pyramid) {
      draw(canvas, above)
      above = canvas
    }
    // Stretching the smallest canvas to an eighth first, then to full size, smooths the blocks
    // that one big stretch would show.
    draw(pyramid[2]!, above)
    draw(output, pyramid[2]!)
    draw(person, mask)
    // "source-in" keeps the frame where the mask is opaque, which cuts the person out.
    draw(person, frame, "source-in")
    draw(output, person, "source-over")
  }

  let next: ReturnType<typeof setTimeout> | undefined
  const step = () => {
    if (!isRunning) return
    const began = performance.now()
    if (video.readyState >= 2 && camera.readyState === "live") drawFrame()
    // The drawing time is taken off the wait: at 24 frames a second a step has about 41.7 ms, so
    // after 15 ms of drawing the next comes in 26.7.
    next = setTimeout(step, Math.max(0, 1000 / BLUR_FPS - (performance.now() - began)))
  }
  size()
  step()

  const track = output.captureStream(BLUR_FPS).getVideoTracks()[0] as BlurredTrack
  // Bound before `stop` is replaced below. Through the new one `release` would also end the camera
  // that `__release` hands back.
  const stop = track.stop.bind(track)
  const release = () => {
    if (!isRunning) return
    isRunning = false
    clearTimeout(next)
    clearTimeout(timer)
    video.pause()
    video.srcObject = null
    video.remove()
    stop()
  }
  // A track stopped by code fires no "ended" of its own, so listeners on the blurred track are
  // told by hand.
  camera.addEventListener("ended", () => {
    if (!isRunning) return
    release()
    track.dispatchEvent(new Event("ended"))
  })
  // The label is a getter without a setter, so `Object.assign` would throw on it.
  Object.defineProperty(track, "label", { get: () => camera.label })
  return Object.assign(track, {
    __blur: true as const,
    __release() {
      release()
      return camera
    },
    stop() {
      release()
      camera.stop()
    },
    getSettings: () => ({ ...camera.getSettings(), width: output.width, height: output.height }),
  })
}
