import { type Bytes, base64 } from "../base/crypto.ts"
import { plugin } from "../native/plugin.ts"
import { openPrivateFile, type PrivateFile } from "../vault/private-files.ts"
import { safeFileName } from "./file-name.ts"

interface MediaSavePlugin {
  begin(): Promise<{ id: string }>
  append(part: { id: string; data: string }): Promise<unknown>
  finish(file: { id: string; name: string; mime: string }): Promise<{ place?: string } | undefined>
}

interface FileSink {
  /** To be awaited before the next one. */
  write(bytes: Uint8Array): Promise<void>
  /** Returns the place where the file landed. */
  close(): Promise<string>
  /** In place of `close`, when the rest won't come. */
  drop(): Promise<void>
}

/** The bridge to the phone carries text only, and not much of it at once. */
const MEDIA_SAVE_CHUNK = 786_432
const UNKNOWN_TYPE = "application/octet-stream"

const mediaSave = () => plugin<MediaSavePlugin>("MediaSave", "android")

async function openPhoneSink(saver: MediaSavePlugin, name: string, mime: string): Promise<FileSink> {
  const { id } = await saver.begin()
  return {
    async write(bytes) {
      for (let at = 0; at < bytes.length; at += MEDIA_SAVE_CHUNK) {
        await saver.append({ id, data: base64.enc(bytes.subarray(at, at + MEDIA_SAVE_CHUNK)) })
      }
    },
    async close() {
      return (await saver.finish({ id, name, mime }))?.place || "телефон"
    },
    // The phone clears away what was never finished.
    drop: async () => {},
  }
}

function downloadBlob(blob: Blob, name = "file"): void {
  const link = document.createElement("a")
  link.href = URL.createObjectURL(blob)
  link.download = safeFileName(name) || "file"
  document.body.append(link)
  link.click()
  link.remove()
  setTimeout(() => URL.revokeObjectURL(link.href), 1000)
}

function inMemory(): PrivateFile {
  const parts: Bytes[] = []
  return {
    async write(bytes) {
      // The caller may use its buffer again.
      parts.push(new Uint8Array(bytes))
    },
    close: async () => new File(parts, ""),
    async drop() {
      parts.length = 0
    },
  }
}

/** A file that is written piece by piece. */
export async function openFileSink(name: string, mime = UNKNOWN_TYPE): Promise<FileSink> {
  const safeName = safeFileName(name) || "file"
  const saver = mediaSave()
  if (saver) return openPhoneSink(saver, safeName, mime)
  const target = (await openPrivateFile()) ?? inMemory()
  const orFull = (cause: unknown) => {
    throw new Error("Файл не сохранился — возможно, не хватает места", { cause })
  }
  return {
    write: (bytes) => target.write(bytes as Bytes).catch(orFull),
    async close() {
      const file = await target.close().catch(orFull)
      // A browser that ran out of room for it says so only now, and drops the download without a word.
      await file.slice(-1).arrayBuffer().catch(orFull)
      downloadBlob(file.slice(0, file.size, mime), safeName)
      return "папка загрузок"
    },
    drop: () => target.drop(),
  }
}

/** True when the system has taken the file over, or the person thought better of it. */
async function share(file: File): Promise<boolean> {
  if (!matchMedia("(pointer: coarse)").matches || !navigator.canShare?.({ files: [file] })) return false
  try {
    await navigator.share({ files: [file] })
    return true
  } catch (error) {
    return (error as Error).name === "AbortError"
  }
}

/** Hands a file to the person. Returns what to tell them, or nothing when the system does. */
export async function saveFile(file: Blob, name = "file"): Promise<string | undefined> {
  const safeName = safeFileName(name) || "file"
  const saver = mediaSave()
  if (saver) {
    const sink = await openPhoneSink(saver, safeName, file.type || UNKNOWN_TYPE)
    for (let at = 0; at < file.size; at += MEDIA_SAVE_CHUNK) {
      await sink.write(new Uint8Array(await file.slice(at, at + MEDIA_SAVE_CHUNK).arrayBuffer()))
    }
    return `Сохранено: ${await sink.close()}`
  }
  if (!(await share(new File([file], safeName, { type: file.type })))) downloadBlob(file, safeName)
  return undefined
}
