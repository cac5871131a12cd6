/*
 * Answers GET requests from a folder of static files, with fallbacks to index pages for addresses
 * that have no file of their own. The path is decoded, checked against the root folder and matched
 * to a file, and the answer is a 304, a compressed buffer or a stream. Reserved paths, and misses
 * from callers that don't accept HTML, go on to next(). Compressed results are kept in one map for
 * the whole process.
 */
import { createReadStream } from "node:fs"
import { readFile, stat } from "node:fs/promises"
import { extname, join, normalize, resolve, sep } from "node:path"
import { Readable } from "node:stream"
import { promisify } from "node:util"
import { brotliCompress, constants, gzip } from "node:zlib"
import { getMimeType } from "hono/utils/mime"
import type { Service } from "./base/service.ts"

const TYPES = {
  ".webmanifest": "application/manifest+json",
  ".apk": "application/vnd.android.package-archive",
  ".exe": "application/octet-stream",
}
const TEXT = /^(text\/|application\/(json|manifest\+json|wasm)|image\/svg)/
const COMPRESS = {
  // Brotli quality runs from 0 to 11 and Node defaults to 11; 5 costs far less time, which matters
  // because a request is waiting.
  br: (bytes: Buffer) => promisify(brotliCompress)(bytes, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }),
  gzip: promisify(gzip),
}

/** For whoever has followed a link: programs get the error as JSON. */
const MISSING = `<!doctype html>
<html lang="ru">
  <meta charset="utf-8" />
  <meta name="viewport" content="width=device-width, initial-scale=1" />
  <title>Файл ещё не выложен — Vellomirk</title>
  <link rel="stylesheet" href="/page.css" />
  <a class="home" href="/get/"><img src="/icons/logo.svg" width="28" height="28" alt="" />Vellomirk</a>
  <main>
    <h1>Файл ещё не выложен</h1>
    <p>Загляните позже.</p>
  </main>
</html>`

/** For all services of this process: tests run many of them. */
const compressed = new Map<string, Promise<Buffer>>()

interface Found {
  path: string
  size: number
  tag: string
}

async function find(path: string): Promise<Found | null> {
  const entry = await stat(path).catch(() => null)
  if (!entry?.isFile()) return null
  // A new size or modification time gives a new tag: 1000 bytes changed at 46656 ms make
  // W/"rs-1000". The tag is weak because the plain and the compressed body share it.
  return { path, size: entry.size, tag: `W/"${entry.size.toString(36)}-${Math.round(entry.mtimeMs).toString(36)}"` }
}

/** The built client and the pages beside it. */
export function site({ http, options }: Service) {
  if (!options.siteDir) return
  const root = resolve(options.siteDir)
  const compress = async (file: Found, encoding: "br" | "gzip"): Promise<Buffer> => {
    // A .br or .gz file lying beside the original wins, and compression here is the fallback.
    const ready = await readFile(`${file.path}.${encoding === "br" ? "br" : "gz"}`).catch(() => null)
    return ready ?? COMPRESS[encoding](await readFile(file.path))
  }

  http.hono.get("*", async (context, next) => {
    let path: string
    try {
      path = decodeURIComponent(context.req.path)
    } catch {
      return next()
    }
    // /api and /api/x are left to other routes, while /apiary is still looked up here.
    if (/^\/(api|uploads|socket\.io)(\/|$)/.test(path) || path.includes("\0")) return next()
    const place = normalize(join(root, path))
    // This runs after decoding and normalizing, so an encoded ".." is already resolved. The
    // separator matters: without it a sibling such as /srv/site-old would pass for a root of
    // /srv/site.
    if (place !== root && !place.startsWith(root + sep)) return next()

    // The order decides the result: an exact file, the pay page, a folder's index, then the
    // client's index. So /chat/5 opens the client, while a missing /app.js stays null.
    const file =
      (await find(place)) ??
      // The same page for every order.
      (place.startsWith(join(root, "pay") + sep) && !extname(place)
        ? await find(join(root, "pay/index.html"))
        : null) ??
      (await find(join(place, "index.html"))) ??
      // Addresses inside the client; a missing file must stay missing.
      (/\.\w+$|^\/(assets|download)\//.test(path) ? null : await find(join(root, "index.html")))
    if (!file) return /text\/html/.test(context.req.header("accept") ?? "") ? context.html(MISSING, 404) : next()

    const type = getMimeType(file.path, TYPES) ?? getMimeType(file.path) ?? "application/octet-stream"
    const headers = new Headers({
      "Content-Type": type,
      "X-Content-Type-Options": "nosniff",
      ETag: file.tag,
      // Built files carry a hash of their content in the name.
      "Cache-Control": path.startsWith("/assets/") ? "public, max-age=31536000, immutable" : "no-cache",
    })
    // Not by the address: it leads to the client's own page where the folder has none. Shops show theirs in a frame.
    if (!file.path.startsWith(join(root, "pay") + sep)) {
      headers.set("Content-Security-Policy", "frame-ancestors 'none'")
      headers.set("Cross-Origin-Opener-Policy", "same-origin")
    }
    if (context.req.header("if-none-match") === file.tag) return new Response(null, { status: 304, headers })

    const accepted = context.req.header("accept-encoding") ?? ""
    const encoding = /\bbr\b/.test(accepted) ? "br" : /\bgzip\b/.test(accepted) ? "gzip" : null
    // Set even when this answer goes out plain, so that a cache keeps the variants apart.
    if (TEXT.test(type)) headers.set("Vary", "Accept-Encoding")
    if (encoding && TEXT.test(type) && file.size > 1024) {
      // The tag in the key makes a changed file miss the old entry. The map holds the promise, not
      // the bytes, so simultaneous requests share one compression.
      const key = `${encoding} ${file.path} ${file.tag}`
      const bytes = compressed.get(key) ?? compress(file, encoding)
      compressed.set(key, bytes)
      headers.set("Content-Encoding", encoding)
      return new Response(context.req.method === "HEAD" ? null : Uint8Array.from(await bytes), { headers })
    }
    headers.set("Content-Length", String(file.size))
    const stream = context.req.method === "HEAD" ? null : Readable.toWeb(createReadStream(file.path))
    return new Response(stream as ReadableStream | null, { headers })
  })
}
