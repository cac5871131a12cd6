import { apiBases } from "../net/mirrors.ts"

export { installLinkInterceptor } from "./link-safety.ts"
export { deliverRoute, fromOutside, internalRoute, openInternal, type RouteTarget, shellTakesRoutes } from "./routes.ts"

const HTML_ENTITIES = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
  ["nbsp", " "],
])
const TAG = /<\/?[a-z][^<>]*>/gi

/** Tells the address of the link that ends with this part. */
function spellLink(part: string): string {
  const [tag, attributes = ""] = /<a(\s[^<>]*)>/i.exec(part) ?? []
  const [, , href] = /\shref\s*=\s*(["'])(.*?)\1/is.exec(attributes) ?? []
  if (!tag || !href) return part
  const [before = "", ...inner] = part.split(tag)
  const text = inner.join(tag)
  return before + (text.replace(TAG, "").trim() === href ? href : `${text} (${href})`)
}

/** Anybody can send any text: no step may look through all of it for each of its tags. */
export function htmlToPlain(html: string | null | undefined): string {
  const parts = (html ?? "").replace(/<br\s*\/?>/gi, "\n").split(/<\/a>/i)
  const rest = parts.pop()!
  return [...parts.map(spellLink), rest]
    .join("")
    .replace(TAG, "")
    .replace(/&(?:#(\d+)|([a-z]+));/gi, (written, code?: string, name?: string) => {
      if (name) return HTML_ENTITIES.get(name.toLowerCase()) ?? written
      return Number(code) <= 0x10ffff ? String.fromCodePoint(Number(code)) : written
    })
}

/** The web addresses of a text, without the punctuation that ends a sentence. */
export function linksIn(text: string): string[] {
  return [...new Set(text.match(/https?:\/\/(?:[^\s<>"')\]]*[^\s<>"')\].,!?;:»])?/g))]
}

/** As people write an address. */
export const withoutScheme = (link: string) => link.replace(/^\w+:\/\//, "")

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
