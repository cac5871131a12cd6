import { type KeyboardEvent, type MouseEvent, type ReactNode, useState } from "react"
import { raise } from "@/core/base/window-events.ts"
import { cls } from "@/core/ui/cls.ts"
import { botMarkdownToHtml, type HtmlNode, hasMarkdown, markdownToHtml, parseSafeHtml } from "./markup.ts"
import { cutPiles } from "./payload.ts"
import css from "./rich-text.module.css"

// The keys of what is drawn tell its place in the text: a spoiler that was opened stays open when the text is drawn again.

/** Punctuation at the end belongs to the address. */
const URL_PATTERN = /https?:\/\/[^\s<]+/g
const MENTION_PATTERN = /(^|[\s(«"'])@([a-z]\w{3,31})(?!\w)/gi

/**
 * Links, names and formatted words that one text may have. A browser needs half a minute for a hundred thousand of them,
 * at every opening of the chat: behind the last one the text is plain.
 */
const MOST_ELEMENTS = 2000
interface Room {
  left: number
}
const newRoom = (): Room => ({ left: MOST_ELEMENTS })

/** A text of a person, with their formatting marks. */
export function RichText({ text }: { text?: string | null }) {
  if (!text) return null
  return (
    <span className={css.text}>
      {hasMarkdown(text) ? renderHtmlTree(parseSafeHtml(markdownToHtml(text))) : linkify(text, newRoom())}
    </span>
  )
}

/** A text that names its own way of formatting. */
export function BotText({ text, parseMode }: { text?: string | null; parseMode?: string | null }) {
  if (!text) return null
  const mode = parseMode?.toLowerCase()
  const html = mode === "html" ? text : botMarkdownToHtml(text, mode === "markdownv2")
  return <span className={css.text}>{mode ? renderHtmlTree(parseSafeHtml(html)) : linkify(text, newRoom())}</span>
}

const openHandle = (name: string) => raise("vm:open-handle", name)

function linkify(written: string, room: Room, key = ""): ReactNode[] {
  const text = cutPiles(written)
  const pieces: ReactNode[] = []
  let from = 0
  for (const { 0: url, index } of text.matchAll(URL_PATTERN)) {
    pieces.push(...linkMentions(text.slice(from, index), room, `${key}.${from}`))
    from = index
    if (room.left-- <= 0) break
    pieces.push(
      <a key={`${key}:${index}`} href={url} target="_blank" rel="noopener noreferrer">
        {url}
      </a>,
    )
    from += url.length
  }
  return [...pieces, ...linkMentions(text.slice(from), room, `${key}.${from}`)]
}

/** About a screenful of pieces, which is laid out when it comes into sight. */
const PART = 15

/**
 * A browser needs seconds to break one long text into lines. In pieces it is as quick as many short ones, and what is
 * longer than any letter gets a line break that nobody will notice.
 */
function inPieces(text: string, key: string): ReactNode[] {
  const pieces = text.match(/.{300}\S{0,300}\s?|.+/gsu) ?? []
  if (text.length < 20_000) return pieces
  return Array.from({ length: Math.ceil(pieces.length / PART) }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: its place in the text
    <span key={`${key}#${index}`} className={css.part}>
      {pieces.slice(index * PART, (index + 1) * PART)}
    </span>
  ))
}

function linkMentions(text: string, room: Room, key: string): ReactNode[] {
  if (!text.includes("@")) return inPieces(text, key)
  const pieces: ReactNode[] = []
  let from = 0
  for (const { 0: whole, 1: before = "", 2: name = "", index } of text.matchAll(MENTION_PATTERN)) {
    if (room.left-- <= 0) break
    pieces.push(
      ...inPieces(text.slice(from, index + before.length), `${key}.${from}`),
      <Mention key={`${key}@${index}`} name={name} />,
    )
    from = index + whole.length
  }
  return [...pieces, ...inPieces(text.slice(from), `${key}.${from}`)]
}

function pressByKey(event: KeyboardEvent<HTMLElement>) {
  if (event.key !== "Enter" && event.key !== " ") return
  event.preventDefault()
  event.currentTarget.click()
}

function Mention({ name }: { name: string }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: it has no address of its own
    <span className={css.mention} role="link" tabIndex={0} onClick={() => openHandle(name)} onKeyDown={pressByKey}>
      @{name}
    </span>
  )
}

function Spoiler({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  if (open) return <span className={cls(css.spoiler, css.open)}>{children}</span>
  const show = (event: MouseEvent) => {
    // A press on the hidden text uncovers it, and doesn't follow a link around it.
    event.preventDefault()
    setOpen(true)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button can't break into lines
    <span
      className={css.spoiler}
      role="button"
      tabIndex={0}
      aria-label="Скрытый текст"
      onClick={show}
      onKeyDown={pressByKey}
    >
      <span className={css.hidden}>{children}</span>
    </span>
  )
}

const isBlock = (node?: string | HtmlNode) =>
  typeof node === "object" && (node.kind === "pre" || node.kind === "blockquote")

function renderHtmlTree({ children }: HtmlNode, room = newRoom(), key = "n", inLink = false): ReactNode[] {
  return children.flatMap((child, index) => {
    const own = `${key}.${index}`
    if (typeof child === "string") {
      // The line ends with the block before it: the break would leave an empty line.
      const text = isBlock(children[index - 1]) ? child.replace(/^\n/, "") : child
      return inLink ? [cutPiles(text)] : linkify(text, room, own)
    }
    const { kind, href } = child
    // A link within a link would leave open which of the two a press opens.
    const isLink = kind === "a" && Boolean(href) && !inLink
    const isPlain = room.left-- <= 0
    const inner = renderHtmlTree(child, room, own, inLink || isLink)
    if (isPlain) return kind === "br" ? "\n" : inner
    switch (kind) {
      case "br":
        return <br key={own} />
      case "spoiler":
        return <Spoiler key={own}>{inner}</Spoiler>
      case "a":
        return isLink ? (
          <a key={own} href={href!} target="_blank" rel="noopener noreferrer">
            {inner}
          </a>
        ) : (
          inner
        )
      case null:
        return inner
      default: {
        const Tag = kind
        return <Tag key={own}>{inner}</Tag>
      }
    }
  })
}
