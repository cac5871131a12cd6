import type { Bytes } from "../base/crypto.ts"
import type { ChatKey } from "./chat-keys.ts"
import { convert, runSealer, type SealerAnswer, type SealerJob, type VaultSeal } from "./file-sealer.worker.ts"

/** Bytes that the page seals itself: it takes less time than a frame. */
const SMALL = 1_048_576

async function run(job: SealerJob, signal?: AbortSignal): Promise<Blob> {
  if (job.file.size <= SMALL) return runSealer(job)
  signal?.throwIfAborted()
  const worker = new Worker(new URL("./file-sealer.worker.ts", import.meta.url), { type: "module" })
  let abort = () => {}
  try {
    return await new Promise<Blob>((resolve, reject) => {
      abort = () => reject(signal?.reason)
      signal?.addEventListener("abort", abort)
      worker.onmessage = ({ data }: MessageEvent<SealerAnswer>) =>
        "file" in data ? resolve(data.file) : reject(new Error(data.error))
      // The script can't be had: slow is better than not at all.
      worker.onerror = () => runSealer(job).then(resolve, reject)
      worker.postMessage(job)
    })
  } finally {
    signal?.removeEventListener("abort", abort)
    // Ended at once: the worker holds the file twice.
    worker.terminate()
  }
}

/** Seals a file of any size without holding up the page. */
export const sealFile = (key: Uint8Array, file: Blob, signal?: AbortSignal): Promise<Blob> =>
  run({ seal: [new Uint8Array(key)], file }, signal)

/** Opens it with whichever key of the chat fits. */
export const openFile = (key: ChatKey, file: Blob, mime: string, signal?: AbortSignal): Promise<Blob> =>
  run({ seal: key.ring, file, openAs: mime }, signal)

/** A blob is a trip to the browser's own process and back: what is small stays with the page. */
export async function sealForVault(seal: VaultSeal, file: Blob): Promise<Blob | Bytes> {
  if (file.size > SMALL) return run({ seal, file })
  return convert({ seal }, new Uint8Array(await file.arrayBuffer()))
}

export async function openFromVault(seal: VaultSeal, stored: Blob | Bytes, openAs: string): Promise<Blob> {
  if (stored instanceof Blob) return run({ seal, file: stored, openAs })
  return new Blob([await convert({ seal, openAs }, stored)], { type: openAs })
}
