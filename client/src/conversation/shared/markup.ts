// Texts with formatting marks, of people and of bots, become a tree of known elements. Everybody can send any text, of
// any length: each of the steps looks at it a fixed number of times, however its marks are arranged.

type HtmlKind = "b" | "i" | "u" | "s" | "code" | "pre" | "a" | "spoiler" | "blockquote" | "br"

export interface HtmlNode {
  /** None: the root. */
  kind: HtmlKind | null
  /** Of a link; null when it leads nowhere we'd go. */
  href?: string | null
  children: (string | HtmlNode)[]
}

/** Every other tag is text. A span counts only as a spoiler. */
const HTML_TAGS: Partial<Record<string, HtmlKind>> = {
  b: "b",
  strong: "b",
  i: "i",
  em: "i",
  u: "u",
  ins: "u",
  s: "s",
  strike: "s",
  del: "s",
  code: "code",
  pre: "pre",
  a: "a",
  "tg-spoiler": "spoiler",
  span: "spoiler",
  blockquote: "blockquote",
  br: "br",
}

const HTML_ENTITIES: Partial<Record<string, string>> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: "\u00a0",
}

/** Also true for some texts without formatting: those come out as they are. */
const MARKDOWN_TEST = /(?:\*\*|__|\+\+|~~|\|\||`)\S|\]\(http/
export const hasMarkdown = (text: string) => MARKDOWN_TEST.test(text)

type Marks = readonly (readonly [mark: string, tag: string])[]

const APP_MARKS: Marks = [
  ["**", "b"],
  ["__", "i"],
  ["++", "u"],
  ["~~", "s"],
  ["||", "tg-spoiler"],
]
const BOT_MARKS: Marks = [
  ["*", "b"],
  ["_", "i"],
]
const BOT_V2_MARKS: Marks = [
  ["*", "b"],
  ["__", "u"],
  ["_", "i"],
  ["~", "s"],
  ["||", "tg-spoiler"],
]

const escapeHtml = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;")
const escapeRegExp = (text: string) => text.replace(/[*+|]/g, "\\$&")

/** Takes finished parts out of a text, so that no later step reads marks in them. */
function keeper() {
  const parts: string[] = []
  const restore = (text: string): string => text.replace(/\0(\d+)\0/g, (_, index) => restore(parts[Number(index)]!))
  return { keep: (part: string) => `\0${parts.push(part) - 1}\0`, restore }
}
type Keep = ReturnType<typeof keeper>["keep"]

const withoutKeepers = (text: string) => text.replaceAll("\0", "")
const keepCode = (text: string, keep: Keep) =>
  text.replace(/`([^`\n]+)`/g, (_, code: string) => keep(`<code>${code}</code>`))

/** `[label](address)` */
function applyLinks(text: string, keep: Keep, acrossLines: boolean): string {
  const [start = "", ...parts] = text.split("](")
  let done = ""
  let before = start
  for (const part of parts) {
    const [link, address] = /^(https?:\/\/[^)\s"]+)\)/.exec(part) ?? []
    const from = Math.max(before.lastIndexOf("]"), acrossLines ? -1 : before.lastIndexOf("\n")) + 1
    const label = before.indexOf("[", from)
    if (link && label >= 0 && label < before.length - 1) {
      done += `${before.slice(0, label)}${keep(`<a href="${address}">`)}${before.slice(label + 1)}</a>`
      before = part.slice(link.length)
    } else {
      done += `${before}](`
      before = part
    }
  }
  return done + before
}

// A mark within an address or a name belongs to it: what it would open there would lead somewhere else.
const NAMED = "https?:\\/\\/[^\\s<]+|@[a-z]\\w{3,31}"

/** Blanks at the inner side of a mark make it plain text. */
function applyAppMark(text: string, [mark, tag]: Marks[number]): string {
  const opening = new RegExp(`${NAMED}|${escapeRegExp(mark)}(?=\\S)`, "gi")
  let html = ""
  let from = 0
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    if (found[0] !== mark) continue
    const start = found.index + mark.length
    let end = text.indexOf(mark, start + 1)
    while (end > 0 && /\s/.test(text[end - 1]!)) end = text.indexOf(mark, end + 1)
    // Without an end for this mark, nothing that opens later can be closed either.
    if (end < 0) break
    html += `${text.slice(from, found.index)}<${tag}>${text.slice(start, end)}</${tag}>`
    from = end + mark.length
    opening.lastIndex = from
  }
  return html + text.slice(from)
}

function applyBotMark(text: string, [mark, tag]: Marks[number]): string {
  const sign = escapeRegExp(mark)
  const pattern = new RegExp(`${NAMED}|${sign}([^${mark[0]}\\n]+)${sign}`, "gi")
  return text.replace(pattern, (all, inner?: string) => (inner === undefined ? all : `<${tag}>${inner}</${tag}>`))
}

/** What people write. */
export function markdownToHtml(text: string): string {
  const { keep, restore } = keeper()
  const html = applyLinks(keepCode(escapeHtml(withoutKeepers(text)), keep), keep, false)
  return restore(APP_MARKS.reduce(applyAppMark, html))
}

export function botMarkdownToHtml(text: string, isV2: boolean): string {
  const { keep, restore } = keeper()
  let html = withoutKeepers(text)
  if (isV2) html = html.replace(/\\([_*[\]()~`>#+\-=|{}.!\\])/g, (_, sign: string) => keep(escapeHtml(sign)))
  html = escapeHtml(html).replace(/```(?:\w*\n)?([\s\S]*?)```/g, (_, code: string) => keep(`<pre>${code}</pre>`))
  html = applyLinks(keepCode(html, keep), keep, true)
  return restore((isV2 ? BOT_V2_MARKS : BOT_MARKS).reduce(applyBotMark, html))
}

const decodeEntities = (text: string): string =>
  text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (written, hex?: string, decimal?: string, name?: string) => {
    if (name) return HTML_ENTITIES[name.toLowerCase()] ?? written
    const code = hex ? Number.parseInt(hex, 16) : Number(decimal)
    return code <= 0x10ffff ? String.fromCodePoint(code) : written
  })

function readAttr(attributes: string, name: string): string | null {
  const pattern = new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s"'>]+))`, "i")
  const found = pattern.exec(attributes)
  return found && decodeEntities(found[1] ?? found[2] ?? found[3] ?? "")
}

function safeHref(value: string | null): string | null {
  const address = value?.trim() ?? ""
  return /^(?:https?|mailto|tel|tg):/i.test(address) ? address : null
}

const TAG = /<(\/?)([a-z][\w-]*)((?:\s+[^\s<>"'=/]+(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s<>"']+))?)*)\s*\/?>/gi
/** Each level is a call deeper when the tree is drawn: tags below this one change nothing. */
const MAX_DEPTH = 32
/** Texts and elements: behind so many, tags change nothing, and the rest is one text. */
const MAX_PARTS = 6000

export function parseSafeHtml(html: string): HtmlNode {
  const root: HtmlNode = { kind: null, children: [] }
  const open = [root]
  let room = MAX_PARTS
  const add = (child: string | HtmlNode) => {
    const { children } = open.at(-1)!
    const last = children.at(-1)
    if (!child) return
    if (room <= 0 && typeof last === "string") children[children.length - 1] = `${last}${child}`
    else children.push(child)
    room--
  }
  let from = 0
  for (const found of html.matchAll(TAG)) {
    const [written, slash, name, attributes] = found as unknown as [string, string, string, string]
    add(decodeEntities(html.slice(from, found.index)))
    from = found.index + written.length
    const tag = name.toLowerCase()
    const kind = Object.hasOwn(HTML_TAGS, tag) ? HTML_TAGS[tag]! : null
    if (!kind || (tag === "span" && !slash && !readAttr(attributes, "class")?.includes("tg-spoiler"))) {
      add(decodeEntities(written))
    } else if (kind === "br") {
      add(room > 0 ? { kind, children: [] } : "\n")
    } else if (slash) {
      const own = open.findLastIndex((node) => node.kind === kind)
      if (own > 0) open.length = own
    } else if (open.length <= MAX_DEPTH && room > 0) {
      const node: HtmlNode = { kind, children: [] }
      if (kind === "a") node.href = safeHref(readAttr(attributes, "href"))
      add(node)
      open.push(node)
    }
  }
  add(decodeEntities(html.slice(from)))
  return root
}
