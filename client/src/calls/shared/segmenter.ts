import type { ImageSegmenter, ImageSegmenterResult } from "@mediapipe/tasks-vision"
import { apiFetch } from "@/core/net/api.ts"
import { readParts } from "@/core/net/transport.ts"

/** SHA-256. The mirrors can change at run time, and this is code: only what was built runs. */
const RUNTIME = "6a5c64584c2ab61c763b6e204afbdbc7ce1caf7f5216187322bca8df94f646bc"
const MODEL = "710783c4f0de1158b50f6a300f7679e68a6b92859db49e8caa15d2bf57bf35bd"
const IDLE_MS = 20_000

/** Whether this browser can tell a person from what is behind them. */
export const canSegment = () =>
  typeof WebAssembly === "object" && typeof HTMLCanvasElement?.prototype.captureStream === "function"

async function checked(response: Response, digest: string): Promise<Uint8Array<ArrayBuffer>> {
  if (!response.ok) throw new Error(`${response.url} answered ${response.status}`)
  const bytes = await new Blob(await readParts(response, null, IDLE_MS)).arrayBuffer()
  const found = new Uint8Array(await crypto.subtle.digest("SHA-256", bytes))
  const hex = Array.from(found, (byte) => byte.toString(16).padStart(2, "0")).join("")
  if (hex !== digest) throw new Error(`${response.url} is not the file that was built`)
  return new Uint8Array(bytes)
}

async function fetchParts() {
  try {
    return await Promise.all([
      import("@mediapipe/tasks-vision"),
      apiFetch("/ml/vision_wasm_internal.wasm").then((response) => checked(response, RUNTIME)),
      fetch("/ml/person.tflite").then((response) => checked(response, MODEL)),
    ])
  } catch (cause) {
    throw new Error("The segmenter did not load", { cause })
  }
}

type Mode = "IMAGE" | "VIDEO"

/** Where no graphics chip draws, the plain way is five times as fast. */
function drawsInSoftware(): boolean {
  const context = document.createElement("canvas").getContext("webgl2")
  const info = context?.getExtension("WEBGL_debug_renderer_info")
  const renderer = info ? String(context?.getParameter(info.UNMASKED_RENDERER_WEBGL)) : ""
  context?.getExtension("WEBGL_lose_context")?.loseContext()
  return /swiftshader|llvmpipe|software|basic render/i.test(renderer)
}

async function createSegmenter(runningMode: Mode): Promise<ImageSegmenter> {
  const [{ ImageSegmenter }, runtime, model] = await fetchParts()
  const wasmBinaryPath = URL.createObjectURL(new Blob([runtime], { type: "application/wasm" }))
  const create = (delegate: "GPU" | "CPU") =>
    ImageSegmenter.createFromOptions(
      { wasmLoaderPath: "/ml/vision_wasm_internal.js", wasmBinaryPath },
      {
        baseOptions: { modelAssetBuffer: model, delegate },
        runningMode,
        outputConfidenceMasks: true,
        outputCategoryMask: false,
      },
    )
  try {
    return await (runningMode === "VIDEO" && drawsInSoftware()
      ? create("CPU")
      : create("GPU").catch(() => create("CPU")))
  } catch (cause) {
    // A script that doesn't arrive fails with an event, which tells nothing.
    throw cause instanceof Error ? cause : new Error("The segmenter's script did not load", { cause })
  } finally {
    URL.revokeObjectURL(wasmBinaryPath)
  }
}

const segmenters = new Map<Mode, Promise<ImageSegmenter>>()

/** One for still pictures and one for videos, loaded with the first use: about 15 MB. */
export function loadSegmenter(mode: Mode): Promise<ImageSegmenter> {
  const known = segmenters.get(mode)
  if (known) return known
  const loading = createSegmenter(mode)
  segmenters.set(mode, loading)
  loading.catch(() => segmenters.delete(mode))
  return loading
}

/** The next one is loaded anew. */
export function dropSegmenter(mode: Mode): void {
  const broken = segmenters.get(mode)
  segmenters.delete(mode)
  broken?.then((segmenter) => segmenter.close()).catch(() => {})
}

/** Of each canvas, to be written again with the next mask. */
const buffers = new WeakMap<HTMLCanvasElement, ImageData>()

/** The person as the canvas's opacity; null without a mask. The result is given back. */
export function maskToCanvas(
  result: ImageSegmenterResult,
  canvas = document.createElement("canvas"),
): HTMLCanvasElement | null {
  try {
    const mask = result.confidenceMasks?.[0]
    if (!mask) return null
    const { width, height } = mask
    if (canvas.width !== width || canvas.height !== height) {
      Object.assign(canvas, { width, height })
      buffers.delete(canvas)
    }
    const buffer = buffers.get(canvas) ?? new ImageData(width, height)
    buffers.set(canvas, buffer)
    mask.getAsFloat32Array().forEach((confidence, i) => {
      buffer.data[4 * i + 3] = confidence * 255
    })
    canvas.getContext("2d")!.putImageData(buffer, 0, 0)
    return canvas
  } finally {
    try {
      result.close()
    } catch {
      // What it held is gone already.
    }
  }
}

/** `what`: what the device was to do, in the instrumental. */
export function blurErrorText(error: unknown, what = "размытием фона"): string {
  return /fetch|network|load/i.test((error as Error | null)?.message ?? "")
    ? "Не удалось загрузить модуль обработки (один раз, около 15 МБ) — проверьте интернет и попробуйте ещё раз"
    : `Это устройство не справляется с ${what}`
}
