import { randomBytes } from "node:crypto"
import { createReadStream, renameSync, rmSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { Readable } from "node:stream"
import type { State } from "./state.ts"

const NAME = /^[\w-]{32}$/

// Whoever knows the name may read the file, so it must not be guessable.
const newName = () => randomBytes(24).toString("base64url")

export const fileUrl = (name: string) => `/uploads/${name}`

export const filePath = (state: State, name: string) => join(state.files, name)

/** Keeps the bytes and returns the file's name; `fileUrl` makes the path for the records. */
export function keepFile(state: State, bytes: Uint8Array): string {
  const name = newName()
  writeFileSync(filePath(state, name), bytes)
  return name
}

/** The same for a file that already lies in the folder, without copying it. */
export function adoptFile(state: State, path: string): string {
  const name = newName()
  renameSync(path, filePath(state, name))
  return name
}

/** Takes the name or the path of `fileUrl`. */
export function dropFile(state: State, file: string | null | undefined) {
  const name = file?.split("/").pop()
  if (name && NAME.test(name)) rmSync(filePath(state, name), { force: true })
}

function sizeOf(path: string): number | null {
  try {
    return statSync(path).size
  } catch {
    return null
  }
}

/** Opaque bytes whatever they are: a file sent as a page or a script must never run on a mirror's origin. */
export function fileResponse(state: State, name: string, range?: string): Response {
  const path = filePath(state, name)
  const size = NAME.test(name) ? sizeOf(path) : null
  if (size === null) return new Response(null, { status: 404 })
  const headers = new Headers({
    "Content-Type": "application/octet-stream",
    "X-Content-Type-Options": "nosniff",
    "Content-Security-Policy": "sandbox; default-src 'none'",
    "Cross-Origin-Resource-Policy": "cross-origin",
    "Cache-Control": "private, max-age=31536000, immutable",
    "Accept-Ranges": "bytes",
  })
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? "") ?? []
  const start = from ? Number(from) : 0
  const end = Math.min(to ? Number(to) : size - 1, size - 1)
  if (from && start > end) return new Response(null, { status: 416, headers: { "Content-Range": `bytes */${size}` } })
  headers.set("Content-Length", String(size === 0 ? 0 : end - start + 1))
  if (from) headers.set("Content-Range", `bytes ${start}-${end}/${size}`)
  const body = size === 0 ? null : (Readable.toWeb(createReadStream(path, { start, end })) as ReadableStream)
  return new Response(body, { status: from ? 206 : 200, headers })
}
