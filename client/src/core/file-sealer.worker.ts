import { aeadDecrypt, aeadEncrypt, type Bytes } from "./crypto.ts"

export interface SealerJob {
  /** Sealed with the first one, opened with whichever fits. */
  keys: Uint8Array[]
  file: Blob
  /** Type of the opened file; none: it is to be sealed. */
  openAs?: string
}

export type SealerAnswer = { file: Blob } | { error: string }

function open(keys: Uint8Array[], bytes: Bytes): Bytes {
  let failure: unknown
  for (const key of keys) {
    try {
      return aeadDecrypt(key, bytes)
    } catch (error) {
      failure = error
    }
  }
  throw failure
}

export async function runSealer({ keys, file, openAs }: SealerJob): Promise<Blob> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  if (openAs !== undefined) return new Blob([open(keys, bytes)], { type: openAs })
  return new Blob([aeadEncrypt(keys[0]!, bytes)], { type: "application/octet-stream" })
}

// The page imports this file too, for small files.
if (!("document" in globalThis)) {
  self.onmessage = async ({ data }: MessageEvent<SealerJob>) => {
    try {
      postMessage({ file: await runSealer(data) } satisfies SealerAnswer)
    } catch (error) {
      postMessage({ error: (error as Error).message } satisfies SealerAnswer)
    }
  }
}
