// The site's own pages, from wherever they can be had: from some networks the main address doesn't answer at all.

interface Overrides {
  __VM_RESERVE?: string
  __VM_HOSTS?: string[]
  __VM_DOWN_MS?: number
}
declare const self: ServiceWorkerScope & Overrides

const env = import.meta.env as Record<string, string | undefined>
/** Origin of the reserve host. */
const RESERVE = self.__VM_RESERVE ?? env.VITE_RESERVE_ORIGIN ?? ""
/** Hosts whose "/" is the showcase. */
const OURS = self.__VM_HOSTS ?? (env.VITE_SHOWCASE_HOSTS ?? "").split(",")
const DOWN_MS = self.__VM_DOWN_MS ?? 60_000
const CACHE = "vm-hub-v1"
const TIMEOUT_MS = 4000

const PAGES = /^\/(get\/((home|pr|assistant)\/?)?)?$/
const FILES = /^\/get\/((hub|get)\.js|pr-logo\.png|(shots|assistant)\/[a-z\d-]+\.jpg)$/

/** What the server sends with these pages: a foreign host's answer doesn't show that header. */
const PAGE_CSP = [
  "default-src 'self'",
  "base-uri 'self'",
  "font-src 'self' https: data:",
  "form-action 'self'",
  "frame-ancestors 'none'",
  "img-src 'self' data: blob: https:",
  "object-src 'none'",
  "script-src 'self'",
  "script-src-attr 'none'",
  "style-src 'self' 'unsafe-inline'",
  "media-src 'self' blob: https:",
  "connect-src 'self' blob: wss: https:",
  "worker-src 'self'",
].join(";")

/** Until then the main address is not asked first. */
let primaryDownUntil = 0

async function timed(address: string, options: RequestInit): Promise<Response> {
  const stop = new AbortController()
  const timer = setTimeout(() => stop.abort(), TIMEOUT_MS)
  try {
    return await fetch(address, { cache: "no-cache", ...options, signal: stop.signal })
  } finally {
    clearTimeout(timer)
  }
}

/** The answer as the site's own: without a trace of another host or a redirect. */
function plain({ ok, status, headers, body }: Response, isPage: boolean): Response {
  if (!ok) throw new Error(`Status ${status}`)
  const type = headers.get("Content-Type") ?? (isPage ? "text/html; charset=utf-8" : "application/octet-stream")
  const policy = headers.get("Content-Security-Policy") ?? PAGE_CSP
  const forPages = { "Content-Security-Policy": policy, "Cache-Control": "no-store", "Referrer-Policy": "no-referrer" }
  return new Response(body, { headers: { "Content-Type": type, ...(isPage && forPages) } })
}

/** The main address is silent, so downloads have to come from the reserve host. */
async function viaReserve(page: Response): Promise<Response> {
  const html = (await page.text()).replaceAll('href="/download/', `href="${RESERVE}/download/`)
  return new Response(html, { headers: page.headers })
}

async function serve({ origin, pathname, search, href }: URL, isPage: boolean): Promise<Response> {
  const key = origin + pathname
  // Without storage there is no copy to fall back to, but still a page.
  const cache = await caches.open(CACHE).catch(() => undefined)
  const keep = (answer: Response) => {
    cache?.put(key, answer.clone()).catch(() => {})
    return answer
  }
  const fromPrimary = async () => {
    const answer = await timed(href, { credentials: "same-origin" }).catch((error) => {
      primaryDownUntil = Date.now() + DOWN_MS
      throw error
    })
    const page = plain(answer, isPage)
    primaryDownUntil = 0
    return keep(page)
  }
  const fromReserve = async () => {
    const path = pathname === "/" ? "/get/home" : pathname + search
    const page = keep(plain(await timed(RESERVE + path, { mode: "cors", credentials: "omit" }), isPage))
    return isPage ? viaReserve(page) : page
  }

  const sources = [fromPrimary, fromReserve]
  if (Date.now() < primaryDownUntil) sources.reverse()
  for (const source of sources) {
    try {
      return await source()
    } catch {}
  }
  const copy = await cache?.match(key)
  if (copy) return isPage ? viaReserve(copy) : copy
  const shell = pathname === "/" ? await caches.match("/index.html", { ignoreSearch: true }) : undefined
  return shell ?? Response.error()
}

if (RESERVE && OURS.includes(self.location.hostname.replace(/^www\./, ""))) {
  self.addEventListener("fetch", (event) => {
    const { method, mode, url } = event.request
    const address = new URL(url)
    if (method !== "GET" || address.origin !== self.location.origin) return
    // "/" with a query opens a chat or a deal of the messenger.
    const isPage = PAGES.test(address.pathname) && mode === "navigate" && !(address.pathname === "/" && address.search)
    if (!isPage && !FILES.test(address.pathname)) return
    event.stopImmediatePropagation()
    event.respondWith(serve(address, isPage))
  })
}
