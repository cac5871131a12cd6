import { afterEach, beforeEach, expect, test, vi } from "vitest"
import { resumableUpload } from "./resumable-upload.ts"

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test("a line too slow for a whole slice in its time still carries the file", async () => {
  const bytesPerSecond = 6000
  let received = 0
  vi.stubGlobal("window", new EventTarget())
  vi.stubGlobal("fetch", async (_: string, { method, body, signal }: RequestInit) => {
    if (method !== "PUT") return Response.json({ id: "u" })
    const { size } = body as Blob
    await new Promise((resolve, reject) => {
      signal?.addEventListener("abort", () => reject(signal.reason))
      setTimeout(resolve, (size / bytesPerSecond) * 1000)
    })
    received += size
    return Response.json({ received })
  })
  const size = 5_000_000
  let id = ""
  const upload = resumableUpload(new Blob([new Uint8Array(size)])).then((done) => {
    id = done
  })
  // Not everything on the way goes by the test's clock: it must not run out before the rest is done.
  while (!id) await vi.advanceTimersByTimeAsync(10_000)
  await upload
  expect([id, received]).toEqual(["u", size])
})
