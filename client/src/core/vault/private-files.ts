import type { Bytes } from "../base/crypto.ts"

// The browser's private file system: what is too large for memory is written there before the person gets it.

const FOLDER = "handed-out"
/** Held by every tab whose files may still be on their way to the person. */
const IN_USE = "vm-handed-out"

export interface PrivateFile {
  write(bytes: Bytes): Promise<void>
  /** The finished file. It stays readable while this tab lives. */
  close(): Promise<File>
  drop(): Promise<void>
}

let holding: Promise<void> | undefined

function hold(): Promise<void> {
  holding ??= new Promise((held) => {
    const forGood = () => {
      held()
      return new Promise(() => {})
    }
    if (navigator.locks) void navigator.locks.request(IN_USE, { mode: "shared" }, forGood)
    else held()
  })
  return holding
}

/** Null where the browser has no such place, or keeps it from this page. */
export async function openPrivateFile(): Promise<PrivateFile | null> {
  try {
    await hold()
    const root = await navigator.storage.getDirectory()
    const folder = await root.getDirectoryHandle(FOLDER, { create: true })
    const name = crypto.randomUUID()
    const handle = await folder.getFileHandle(name, { create: true })
    const stream = await handle.createWritable()
    return {
      write: (bytes) => stream.write(bytes),
      async close() {
        await stream.close()
        return handle.getFile()
      },
      async drop() {
        await stream.abort().catch(() => {})
        await folder.removeEntry(name)
      },
    }
  } catch {
    return null
  }
}

export async function deletePrivateFiles(): Promise<void> {
  const root = await navigator.storage?.getDirectory?.()
  await root?.removeEntry(FOLDER, { recursive: true }).catch((error: Error) => {
    if (error.name !== "NotFoundError") throw error
  })
}

/** For the start: what earlier tabs have handed out is with the person by now. */
export async function tidyPrivateFiles(): Promise<void> {
  await navigator.locks?.request(IN_USE, { ifAvailable: true }, (lock) => (lock ? deletePrivateFiles() : undefined))
}
