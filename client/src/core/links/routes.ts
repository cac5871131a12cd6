import { APP_SCHEME, OWN_DOMAINS } from "../base/config.ts"
import { plainName } from "../base/format.ts"
import { raise, type WindowEvents } from "../base/window-events.ts"
import { apiBases, getBase } from "../net/mirrors.ts"
import { awaitPause } from "../ui/too-soon.ts"
import { parseQrLogin } from "./qr-login.ts"

const ROUTE_EVENTS = {
  join: "vm:open-join",
  deal: "vm:open-deal",
  shop: "vm:open-shop",
  handle: "vm:open-handle",
  qr: "vm:open-qr",
  product: "vm:open-product",
  stickers: "vm:sticker-pack",
  call: "vm:open-call",
} as const satisfies Record<string, keyof WindowEvents>

type RouteKind = keyof typeof ROUTE_EVENTS

/** An in-app link, taken apart. Its value travels unchanged as the detail of the kind's window event. */
export type RouteTarget = { [K in RouteKind]: { kind: K; value: WindowEvents[(typeof ROUTE_EVENTS)[K]] } }[RouteKind]

const plainHost = (host: string) => host.toLowerCase().replace(/^www\./, "")

const hostOf = (base: string) => (URL.canParse(base) ? plainHost(new URL(base).host) : null)

/** `host` as a URL has it, with the port when there is one. */
function isOwnHost(host: string): boolean {
  const name = plainHost(host)
  return (
    OWN_DOMAINS.some((domain) => plainHost(domain) === name) ||
    name === plainHost(location.host) ||
    [...apiBases, getBase()].some((base) => hostOf(base) === name)
  )
}

function qrRoute(url: URL): RouteTarget | null {
  const value = parseQrLogin(url.href)
  return value && { kind: "qr", value }
}

function callRoute(id: string): RouteTarget | null {
  return /^[\w-]{16,32}$/.test(id) ? { kind: "call", value: id } : null
}

function dealRoute(params: URLSearchParams): RouteTarget | null {
  const seller = plainName(params.get("seller") ?? "")
  if (!/^[a-z]\w{3,31}$/i.test(seller)) return null
  const amount = (params.get("amount") ?? "").replace(/[^\d.,]/g, "").slice(0, 16)
  return { kind: "deal", value: { seller, amount, title: (params.get("title") ?? "").slice(0, 120) } }
}

function namedRoute(path: string): RouteTarget | null {
  const [, kind, name] = /^\/(c|join)\/([\w-]{2,64})$/.exec(path) ?? []
  if (!name) return null
  return { kind: kind === "c" ? "handle" : "join", value: name }
}

/** Paths of the site that open inside the app. Anchored: a longer address is a page of the site, not a route. */
const PATHS: [RegExp, (part: string, url: URL) => RouteTarget | null][] = [
  [/^\/qr$/, (_, url) => qrRoute(url)],
  [/^\/p\/escrow\/new$/, (_, url) => dealRoute(url.searchParams)],
  [/^\/p\/shop\/@?([A-Za-z]\w{3,31})$/, (value) => ({ kind: "shop", value })],
  [/^\/p\/open\/([a-z_]{2,24})$/, (value) => ({ kind: "product", value })],
  [/^\/p\/escrow\/(\d{1,12})$/, (deal) => ({ kind: "product", value: { key: "escrow", deal: Number(deal) } })],
  [/^\/addstickers\/([A-Za-z0-9]{4,16})$/, (slug) => ({ kind: "stickers", value: { slug } })],
  [/^\/call\/(.*)$/, callRoute],
  [/^(\/(?:c|join)\/.*)$/, namedRoute],
  [/^\/@(\w{3,32})$/, (value) => ({ kind: "handle", value })],
]

/** Null for everything that isn't a link into the app. */
export function internalRoute(link: string): RouteTarget | null {
  if (!URL.canParse(link, location.href)) return null
  const url = new URL(link, location.href)

  if (url.protocol === `${APP_SCHEME}:`) {
    // Engines disagree on whether "scheme://c/name" has a host; together host and path are the same for all.
    const path = `/${url.host}${url.pathname}`.replace(/^\/+|\/+$/g, "")
    if (url.host === "qr" || path === "qr") return qrRoute(url)
    return path.startsWith("call/") ? callRoute(path.slice(5)) : namedRoute(`/${path}`)
  }

  if (url.protocol === "http:" || url.protocol === "https:") {
    if (!isOwnHost(url.host)) return null
  } else if (url.protocol !== "app:") return null

  const path = url.pathname.replace(/\/$/, "")
  for (const [pattern, route] of PATHS) {
    const match = pattern.exec(path)
    if (match) return route(match[1] ?? "", url)
  }
  return null
}

/** False when there is no route: the caller then opens the link outside the app. */
export function openInternal(route: RouteTarget | null | undefined): boolean {
  if (!route) return false
  raise<keyof WindowEvents>(ROUTE_EVENTS[route.kind] ?? "vm:open-handle", route.value)
  return true
}

/** The route as an address from outside leads to it: the person hasn't pressed anything here yet. */
export const fromOutside = (route: RouteTarget): RouteTarget =>
  route.kind === "handle" && typeof route.value === "string"
    ? { kind: "handle", value: { handle: route.value, outside: true } }
    : route

let parkedRoute: RouteTarget | null = null
let routesTaken = false

/**
 * Opens a route that came from outside, or keeps the latest one until somebody is signed in and the shell can show it.
 * `isTapped`: in one of our notifications, by the person.
 */
export function deliverRoute(route: RouteTarget, isTapped = false): void {
  if (!routesTaken) {
    parkedRoute = route
    return
  }
  if (!isTapped) awaitPause()
  openInternal(route)
}

/** Called by the signed-in shell once it can open routes. Returns the undo. */
export function shellTakesRoutes(): () => void {
  routesTaken = true
  const route = parkedRoute
  parkedRoute = null
  if (route) {
    setTimeout(() => {
      if (routesTaken) deliverRoute(route)
      else parkedRoute ??= route
    }, 300)
  }
  return () => {
    routesTaken = false
  }
}
