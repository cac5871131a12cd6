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

/** Pages that the site serves beside the client, by path and query. */
const SITE_PAGES = [
  /^\/$/,
  /^\/(api|uploads|socket\.io|download|play|covers)\//,
  /^\/(get|assistant|pay|email)(\/|$)/,
  /^\/(terms|privacy)\.html$/,
]
registerRoute(new NavigationRoute(createHandlerBoundToURL("/index.html"), { denylist: SITE_PAGES }))

self.addEventListener("message", (event) => {
  if (event.data?.type === "SKIP_WAITING") event.waitUntil(self.skipWaiting())
})
