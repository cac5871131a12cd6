import { safeFileName } from "@/core/media/file-name.ts"
import type { ChatMessage, LinkPreview, MediaKind, MediaPayload, MessagePayload, StoryReplyRef } from "./message.ts"

// What other people sealed is read here, field by field: one of a wrong type would bring down every screen that draws it.

// Each of them is drawn: a list of many thousands would hold up the page.
const MOST_BARS = 64
const MOST_OPTIONS = 20
/** Characters. The forms that make cards take less. */
export const LONGEST_LINE = 1000

const MOST_ACCENTS = 8
/**
 * Nine characters in a row that are no Latin, Cyrillic or Chinese letters, digits or punctuation. Nearly no text has them,
 * and the exact pattern takes ten times as long.
 */
const MAYBE_PILE =
  /[^\0-\xac\xae-\u02ff\u0370-\u0482\u048a-\u0590\u2010-\u2027\u2030-\u205f\u20a0-\u20cf\u4e00-\u9fff]{9}/
/** No letter carries more accents. A pile of thousands covers the rows around it and takes seconds to draw. */
export function cutPiles(text: string): string {
  if (!MAYBE_PILE.test(text)) return text
  // Invisible signs between the accents don't keep them from piling up.
  return text.replace(/[\p{M}\p{DI}]{9,}/gu, (pile) => {
    let room = MOST_ACCENTS
    return pile.replace(/\p{M}/gu, (accent) => (room-- > 0 ? accent : ""))
  })
}

type Fields = Record<string, unknown>

const record = (value: unknown): Fields | null =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Fields) : null
const text = (value: unknown): string =>
  typeof value === "string" ? cutPiles(value) : typeof value === "number" ? String(value) : ""
/** What isn't the message's own text: a card draws it in one piece, which takes seconds when it is as long as a book. */
const line = (value: unknown): string => text(value).slice(0, LONGEST_LINE)
const number = (value: unknown): number | undefined => {
  const found = typeof value === "string" && value !== "" ? Number(value) : value
  return typeof found === "number" && Number.isFinite(found) ? found : undefined
}
const level = (value: unknown) => Math.min(Math.max(number(value) ?? 0, 0), 100)
const id = (value: unknown): number | string | undefined => number(value) ?? (text(value) || undefined)

// The largest that clients make. The picture itself may claim any size, and each of its pixels takes memory.
const LONGEST_THUMB = 120_000
const THUMB_SIDE = 512
/** Enough for all that stands before its size. */
const JPEG_START = 8192

/** The longer side in pixels, as the file tells it. Infinity for what clients don't write. */
function jpegSide(base64: string): number {
  const bytes = atob(base64.slice(0, JPEG_START))
  const two = (at: number) => bytes.charCodeAt(at) * 256 + bytes.charCodeAt(at + 1)
  if (two(0) !== 0xffd8) return Number.POSITIVE_INFINITY
  // Segments that begin with their mark and length, up to the one with the size. Other marks have no length.
  for (let at = 2; /^ff[c-f]/.test(two(at).toString(16)); at += 2 + two(at + 2)) {
    const mark = two(at) & 0xff
    if (mark === 0xff || (mark >= 0xd0 && mark <= 0xd9)) break
    if (mark <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(mark)) return Math.max(two(at + 5), two(at + 7))
  }
  return Number.POSITIVE_INFINITY
}

/** Any other address would make each reader call a host of the sender's choice. */
export function dataImage(value: unknown): string | undefined {
  if (typeof value !== "string" || value.length > LONGEST_THUMB) return undefined
  const [, base64] = /^data:image\/jpeg;base64,([A-Za-z0-9+/]+={0,2})$/.exec(value) ?? []
  return base64 && base64.length % 4 === 0 && jpegSide(base64) <= THUMB_SIDE ? value : undefined
}

// Browsers skip control characters: with one in it, "//host" would look like a path.
const serverPath = (value: unknown): string | null => (/^\/(?![/\\])\P{Cc}*$/u.test(text(value)) ? text(value) : null)

function readPreview(value: unknown): LinkPreview | undefined {
  const card = record(value)
  if (!card) return undefined
  const { url, site, title, description, image } = card
  return {
    url: text(url),
    site: line(site),
    title: line(title),
    description: line(description),
    image: dataImage(image),
  }
}

function readStory(value: unknown): StoryReplyRef | undefined {
  const story = record(value)
  return story
    ? { kind: line(story.kind), text: line(story.text) || undefined, reaction: line(story.reaction) || undefined }
    : undefined
}

const MEDIA: readonly string[] = ["image", "video", "voice", "file"] satisfies MediaKind[]
export const isMediaKind = (kind: unknown): kind is MediaKind => MEDIA.includes(kind as string)
export const isMediaMessage = <M extends Pick<ChatMessage, "payload">>(
  message: M,
): message is M & { payload: MediaPayload } => isMediaKind(message.payload.t)

export function readPayload(value: unknown): MessagePayload {
  const from = record(value)
  // Nobody may put words of their own behind the app's lock: "error" is also what `decryptPayload` returns.
  if (!from || from.t === "error") return { t: "error", text: "Не удалось расшифровать сообщение" }
  const { t } = from
  if (isMediaKind(t)) {
    return {
      t,
      name: safeFileName(line(from.name)),
      mime: line(from.mime),
      size: number(from.size),
      w: number(from.w),
      h: number(from.h),
      duration_ms: number(from.duration_ms),
      thumb: dataImage(from.thumb),
      text: text(from.text),
      ...(from.once === true && { once: true }),
      ...(from.round === true && { round: true }),
      ...(Array.isArray(from.wave) && { wave: from.wave.slice(0, MOST_BARS).map(level) }),
    }
  }
  switch (t) {
    case "text":
      return { t, text: text(from.text), preview: readPreview(from.preview), story: readStory(from.story) }
    case "location":
    case "live":
      return {
        t,
        lat: number(from.lat),
        lon: number(from.lon),
        acc: number(from.acc),
        title: line(from.title) || undefined,
      }
    case "contact":
      return {
        t,
        user_id: number(from.user_id),
        name: line(from.name),
        username: line(from.username) || null,
        avatar: serverPath(from.avatar),
        phone: line(from.phone) || undefined,
      }
    case "poll":
      return {
        t,
        q: line(from.q),
        options: Array.isArray(from.options) ? from.options.slice(0, MOST_OPTIONS).map(line) : [],
      }
    case "vlm":
      return {
        t,
        amount: number(from.amount) ?? 0,
        asset: line(from.asset),
        note: line(from.note),
        tx_id: id(from.tx_id),
      }
    case "giveaway":
      return {
        t,
        id: number(from.id) ?? 0,
        total: number(from.total) ?? 0,
        count: number(from.count) ?? 0,
        mode: line(from.mode),
        note: line(from.note),
      }
    default:
      return { t: "other", text: text(from.text) }
  }
}
