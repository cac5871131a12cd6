import {
  cleanupOutdatedCaches,
  createHandlerBoundToURL,
  getCacheKeyForURL,
  type PrecacheEntry,
  precacheAndRoute,
} from "workbox-precaching"
import { NavigationRoute, registerRoute } from "workbox-routing"

declare const self: ServiceWorkerScope
/** The built files, put in by the build. */
declare const FILES: PrecacheEntry[]

// First of all: what `hub-sw` takes must not reach the rules below.
importScripts("/hub-sw.js", "/push-sw.js")

precacheAndRoute(FILES)
cleanupOutdatedCaches()

/** Pages that the site serves beside the client, by path and query. */
const SITE_PAGES = [
  /^\/$/,
  /^\/(api|uploads|socket\.io|download|play|covers)\//,
  /^\/(get|assistant|pay|email)(\/|$)/,
  /^\/(terms|privacy)\.html$/,
]
registerRoute(new NavigationRoute(createHandlerBoundToURL("/index.html"), { denylist: SITE_PAGES }))

const BEFORE = "vm-files-before"
const isBuilt = (url: URL) => url.pathname.startsWith("/assets/")

/** Tabs that stay open run the version before: the screens that they have yet to load are on no server any more. */
async function keepForOpenTabs() {
  await caches.delete(BEFORE)
  const name = (await caches.keys()).find((name) => name.includes("-precache-"))
  if (!name) return
  const [precache, before] = [await caches.open(name), await caches.open(BEFORE)]
  for (const request of await precache.keys()) {
    if (!isBuilt(new URL(request.url)) || getCacheKeyForURL(request.url)) continue
    const file = await precache.match(request)
    if (file) await before.put(request, file)
  }
}
registerRoute(
  ({ url, sameOrigin }) => sameOrigin && isBuilt(url),
  async ({ request }) => (await caches.match(request, { cacheName: BEFORE })) ?? fetch(request),
)

self.addEventListener("message", (event) => {
  if (event.data?.type !== "SKIP_WAITING") return
  const kept = keepForOpenTabs().catch(() => {})
  event.waitUntil(kept.then(() => self.skipWaiting()))
})
