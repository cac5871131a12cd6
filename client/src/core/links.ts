import { apiBases } from "./mirrors.ts"

export { copyToClipboard } from "./clipboard.ts"
export { installLinkInterceptor } from "./link-safety.ts"
export { deliverRoute, internalRoute, openInternal, type RouteTarget, shellTakesRoutes } from "./routes.ts"

const HTML_ENTITIES = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
  ["nbsp", " "],
])
const TAG = /<\/?[a-z][^>]*>/gi

export function htmlToPlain(html: string | null | undefined): string {
  return (html ?? "")
    .replace(/<br\s*\/?>/gi, "\n")
    .replace(
      /<a\s(?:[^>]*?\s)?href\s*=\s*(["'])(.*?)\1[^>]*>(.*?)<\/a>/gis,
      (_, _quote, href: string, inner: string) =>
        inner.replace(TAG, "").trim() === href ? href : `${inner} (${href})`,
    )
    .replace(TAG, "")
    .replace(/&(?:#(\d+)|([a-z]+));/gi, (written, code?: string, name?: string) => {
      if (name) return HTML_ENTITIES.get(name.toLowerCase()) ?? written
      return Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : written
    })
}

/** The web addresses of a text, without the punctuation that ends a sentence. */
export function linksIn(text: string): string[] {
  const links = text.match(/https?:\/\/[^\s<>"')\]]*/g) ?? []
  return [...new Set(links)].map((link) => link.replace(/[.,!?;:»]+$/, ""))
}

/** What a bot's button may open, normalised; null for anything that could run in the page or on the device. */
export function safeBotUrl(link: string): string | null {
  if (!URL.canParse(link)) return null
  const url = new URL(link)
  return ["http:", "https:", "tg:", "ton:"].includes(url.protocol) ? url.href : null
}

/** A frame on one of our own origins could read the session: a bot's page must come from elsewhere. */
export function safeWebAppUrl(link: string): string | null {
  if (!URL.canParse(link)) return null
  const url = new URL(link)
  const own = [location.origin, ...apiBases.map((base) => (URL.canParse(base) ? new URL(base).origin : ""))]
  return url.protocol === "https:" && url.hostname !== "localhost" && !own.includes(url.origin) ? url.href : null
}
