import { createHash } from "node:crypto"
import { nameByKind } from "../../client/src/core/media/file-name.ts"
import { badInput, Failure } from "./failure.ts"
import { keepFile } from "./files.ts"
import type { State } from "./state.ts"

const MB = 1024 * 1024
const FILE_MB = 10
/** Bytes of a request that carries a file, with what its form adds. */
export const LARGEST_FORM = (FILE_MB + 1) * MB

const KINDS: [mime: string, start: RegExp][] = [
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/png", /^\x89PNG/],
  ["image/gif", /^GIF8[79]a/],
  ["image/webp", /^RIFF....WEBP/s],
  ["application/pdf", /^%PDF-/],
]

/** By the bytes: a name can tell anything, and an SVG runs scripts. */
export function kindOf(bytes: Uint8Array): string {
  const start = Buffer.from(bytes.subarray(0, 16)).toString("latin1")
  const kind = KINDS.find(([, begin]) => begin.test(start))
  if (!kind) throw badInput("Можно приложить фото, скриншот или PDF")
  return kind[0]
}

/**
 * Keeps a picture or a PDF that somebody shows in a deal. `stored`: the name of the kept file. `hash`: of its bytes, by
 * which it is known again.
 */
export async function keepAttachment(state: State, file: File) {
  if (file.size > FILE_MB * MB) throw new Failure(413, `Файл больше ${FILE_MB} МБ`, "FILE_TOO_BIG")
  const bytes = new Uint8Array(await file.arrayBuffer())
  const mime = kindOf(bytes)
  return {
    file: { name: nameByKind(file.name.slice(-100), mime), mime, size: file.size },
    stored: keepFile(state, bytes),
    hash: createHash("sha256").update(bytes).digest("base64url"),
  }
}
