import { readKey, writeKey } from "@/core/base/storage.ts"

const KEY = "vm_link_previews"

/** Whether this device asks for cards of the addresses that are typed. Cards of others are shown all the same. */
export const linkPreviewsOn = (): boolean => readKey(KEY) !== "off"

export const setLinkPreviews = (on: boolean): void => void writeKey(KEY, on ? null : "off")

export const LIMITS = { site: 80, title: 200, description: 300 }

/** Anything else could ask a server, and tell it who reads. */
export const DATA_IMAGE_RE = /^data:image\/(jpeg|png|webp|gif);base64,[A-Za-z0-9+/=]+$/

/** The first address of a text, without the punctuation that ends a sentence. */
export function firstUrl(text: string): string | null {
  const [found] = /\bhttps?:\/\/[^\s<>"'«»]+/i.exec(text) ?? []
  return found?.replace(/[.,;:!?)\]}»]+$/, "") ?? null
}

export const clampText = (value: unknown, most: number): string =>
  String(value ?? "")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, most)

export const hostOf = (url: string): string => (URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, "") : "")
