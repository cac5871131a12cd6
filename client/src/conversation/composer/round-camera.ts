import { type Facing, stopTracks, switchCamera } from "@/core/media/cameras.ts"
import { type Recording, recordStream } from "@/core/media/record-stream.ts"

const SIDE = 480
const FRAMES_PER_SEC = 30
const BITS = { videoBitsPerSecond: 700_000, audioBitsPerSecond: 48_000 }

interface RoundRecording {
  file: File
  ms: number
}

/** Draws the middle of the camera's picture onto the canvas, and records that: the camera can change meanwhile. */
export function createRoundCamera(canvas: HTMLCanvasElement) {
  canvas.width = SIDE
  canvas.height = SIDE
  const context = canvas.getContext("2d")!
  const video = document.createElement("video")
  video.muted = true
  video.playsInline = true
  let facing: Facing = "user"
  let sound: MediaStreamTrack[] = []
  let picture = new MediaStream()
  let frame = 0
  let isClosed = false
  let running: Recording | null = null

  const draw = () => {
    frame = requestAnimationFrame(draw)
    const { videoWidth: width, videoHeight: height, readyState } = video
    if (!width || readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return
    const side = Math.min(width, height)
    // As in a mirror: one's own face looks wrong otherwise.
    if (facing === "user") context.setTransform(-1, 0, 0, 1, SIDE, 0)
    else context.resetTransform()
    context.drawImage(video, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE)
  }

  const ask = async (facingMode: Facing, audio: MediaTrackConstraints | false) => {
    const gone = () => new DOMException("Closed meanwhile", "AbortError")
    if (isClosed) throw gone()
    const size = { width: { ideal: SIDE }, height: { ideal: SIDE }, aspectRatio: 1 }
    const stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode, ...size }, audio })
    if (isClosed) {
      stopTracks(stream)
      throw gone()
    }
    return stream
  }
  /** In place of the camera before, which may still be on. */
  const show = async (stream: MediaStream, side: Facing) => {
    stopTracks(picture)
    facing = side
    picture = new MediaStream(stream.getVideoTracks())
    video.srcObject = picture
    await video.play()
  }

  return {
    async open() {
      const stream = await ask("user", { echoCancellation: true, noiseSuppression: true })
      sound = stream.getAudioTracks()
      await show(stream, "user")
      draw()
    },

    /** The old camera stays when there is no other. */
    async flip() {
      const next = facing === "user" ? "environment" : "user"
      const other = await switchCamera(picture, [facing, next], (side) => ask(side, false))
      await show(other.stream, other.facing)
    },

    record() {
      const stream = canvas.captureStream(FRAMES_PER_SEC)
      for (const track of sound) stream.addTrack(track)
      running = recordStream(stream, "video", BITS)
    },

    /** Null when nothing was recorded. */
    async finish(): Promise<RoundRecording | null> {
      const recorded = await running?.stop()
      if (!recorded) return null
      const { blob, ms } = recorded
      const ending = blob.type.includes("mp4") ? "mp4" : "webm"
      return { file: new File([blob], `circle-${Date.now()}.${ending}`, { type: blob.type }), ms }
    },

    close() {
      isClosed = true
      running?.drop()
      cancelAnimationFrame(frame)
      video.srcObject = null
      for (const track of sound) track.stop()
      stopTracks(picture)
    },
  }
}

export type RoundCamera = ReturnType<typeof createRoundCamera>
