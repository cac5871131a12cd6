import url from "@sapphi-red/web-noise-suppressor/rnnoise.wasm?url"
import simdUrl from "@sapphi-red/web-noise-suppressor/rnnoise_simd.wasm?url"
import workletUrl from "@sapphi-red/web-noise-suppressor/rnnoiseWorklet.js?url"
import { withTimeout } from "@/core/base/async.ts"
import { runtimePlatform } from "@/core/base/platform.ts"
import { readKey, writeKey } from "@/core/base/storage.ts"

const KEY = "vm_noise"
/** A call must not wait for a slow download. */
const PATIENCE_MS = 1500

/** Unless the person has chosen: on in browsers, off in the phone shells, whose systems do it themselves. */
export const isNoiseSuppressionOn = (): boolean => (readKey(KEY) ?? (runtimePlatform === "web" ? "1" : "0")) === "1"

/** Counts from the next call on. */
export const setNoiseSuppression = (on: boolean): void => void writeKey(KEY, on ? "1" : "0")

export const noiseSuppressionSupported = (): boolean =>
  typeof AudioWorkletNode === "function" && typeof WebAssembly === "object"

let suppressor: ReturnType<typeof fetchSuppressor> | undefined

async function fetchSuppressor() {
  const { loadRnnoise, RnnoiseWorkletNode } = await import("@sapphi-red/web-noise-suppressor")
  const binary = await loadRnnoise({ url, simdUrl })
  // An error page in its place would make the worklet send silence.
  await WebAssembly.compile(binary)
  return { RnnoiseWorkletNode, binary }
}

function loadSuppressor() {
  suppressor ??= fetchSuppressor()
  suppressor.catch(() => {
    suppressor = undefined
  })
  return suppressor
}

/** Owns the microphone: stopping the new track stops that too. */
async function createDenoisedTrack(rawTrack: MediaStreamTrack): Promise<MediaStreamTrack> {
  const context = new AudioContext({ sampleRate: 48_000 })
  const close = () => void (context.state !== "closed" && context.close().catch(() => {}))

  const build = async () => {
    const { RnnoiseWorkletNode, binary } = await loadSuppressor()
    await context.audioWorklet.addModule(workletUrl)
    if (context.state !== "running") await context.resume()
    const node = new RnnoiseWorkletNode(context, { wasmBinary: binary.slice(0), maxChannels: 2 })
    const output = context.createMediaStreamDestination()
    context
      .createMediaStreamSource(new MediaStream([rawTrack]))
      .connect(node)
      .connect(output)
    return output.stream.getAudioTracks()[0]!
  }
  try {
    const track = await withTimeout(build(), PATIENCE_MS)
    const stop = track.stop.bind(track)
    track.stop = () => {
      stop()
      rawTrack.stop()
      close()
    }
    track.getSettings = () => ({ ...rawTrack.getSettings() })
    context.onstatechange = () => {
      if (context.state === "suspended" && rawTrack.readyState === "live") void context.resume().catch(() => {})
    }
    // The device is gone. The new track would stay "live", and silent.
    rawTrack.addEventListener("ended", () => {
      track.stop()
      track.dispatchEvent(new Event("ended"))
    })
    return track
  } catch (error) {
    close()
    throw error
  }
}

/** Puts a denoised track in the place of the stream's microphone, where the person wants it and it works. */
export async function applyNoiseSuppression(stream: MediaStream): Promise<MediaStream> {
  const [rawTrack] = stream.getAudioTracks()
  if (!rawTrack || !isNoiseSuppressionOn() || !noiseSuppressionSupported()) return stream
  try {
    const track = await createDenoisedTrack(rawTrack)
    stream.removeTrack(rawTrack)
    stream.addTrack(track)
  } catch (error) {
    console.warn("[noise] off for this call:", (error as Error).message)
  }
  return stream
}
