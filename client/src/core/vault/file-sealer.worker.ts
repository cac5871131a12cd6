import { aeadDecrypt, aeadEncrypt, type Bytes } from "../base/crypto.ts"

/** AES-GCM, as the files that this device keeps are sealed. */
export interface VaultSeal {
  key: CryptoKey
  iv: Bytes
}

export interface SealerJob {
  /** Keys of a chat: sealed with the first one, opened with whichever fits. */
  seal: Uint8Array[] | VaultSeal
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
  throw new Error("Файл не удалось расшифровать", { cause: failure })
}

export async function convert({ seal, openAs }: Omit<SealerJob, "file">, bytes: Bytes): Promise<Bytes> {
  const opens = openAs !== undefined
  if (Array.isArray(seal)) return opens ? open(seal, bytes) : aeadEncrypt(seal[0]!, bytes)
  const how = { name: "AES-GCM", iv: seal.iv }
  return new Uint8Array(await crypto.subtle[opens ? "decrypt" : "encrypt"](how, seal.key, bytes))
}

export async function runSealer(job: SealerJob): Promise<Blob> {
  const bytes = new Uint8Array(await job.file.arrayBuffer())
  return new Blob([await convert(job, bytes)], { type: job.openAs ?? "application/octet-stream" })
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
