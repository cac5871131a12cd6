import {
  cleanupOutdatedCaches,
  createHandlerBoundToURL,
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

/** Folders that only the server has. */
const SERVED = ["api", "uploads", "socket.io", "download", "play", "covers"]

// Requests that never need the worker go past it. Else a socket that tries to connect can keep the old version busy
// for as long as its page is open, and an update that was asked for waits.
self.addEventListener("install", (event) => {
  const past = (folder: string) => ({
    condition: { urlPattern: { pathname: `/${folder}/*` } },
    source: "network" as const,
  })
  // Not every browser knows such routes.
  if (event.addRoutes) event.waitUntil(event.addRoutes(SERVED.map(past)).catch(() => {}))
})

/** Pages that the site serves beside the client, by path and query. */
const SITE_PAGES = [
  /^\/$/,
  new RegExp(`^/(${SERVED.join("|")})/`),
  /^\/(get|assistant|pay|email)(\/|$)/,
  /^\/(terms|privacy)\.html$/,
]
registerRoute(new NavigationRoute(createHandlerBoundToURL("/index.html"), { denylist: SITE_PAGES }))

self.addEventListener("message", (event) => {
  if (event.data?.type === "SKIP_WAITING") event.waitUntil(self.skipWaiting())
})
