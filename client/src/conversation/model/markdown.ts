import type { IconName } from "@/core/ui/icon.tsx"

export interface MarkdownMark {
  id: string
  icon: IconName
  /** Stands on both sides of the text. The link has none. */
  mark?: string
  title: string
  /** Pressed with Ctrl or Cmd; a capital also with Shift. */
  key: string
}

export const MARKDOWN_MARKS: readonly MarkdownMark[] = [
  { id: "b", icon: "bold", mark: "**", title: "Жирный", key: "b" },
  { id: "i", icon: "italic", mark: "__", title: "Курсив", key: "i" },
  { id: "u", icon: "underline", mark: "++", title: "Подчёркнутый", key: "u" },
  { id: "s", icon: "strike", mark: "~~", title: "Зачёркнутый", key: "X" },
  { id: "m", icon: "code", mark: "`", title: "Моноширинный", key: "M" },
  { id: "p", icon: "spoiler", mark: "||", title: "Спойлер", key: "P" },
  { id: "l", icon: "link", title: "Ссылка", key: "k" },
]

/** A text with its selection. */
export interface Marked {
  text: string
  start: number
  end: number
}

/** Sets the mark around the selection, or takes it away again. */
export function applyMark({ text, start, end }: Marked, { mark }: MarkdownMark, url = ""): Marked {
  const [before, chosen, after] = [text.slice(0, start), text.slice(start, end), text.slice(end)]
  if (!mark) {
    const address = /^https?:\/\//i.test(url) ? url : `https://${url}`
    const label = chosen || address
    // A bracket, a quote or a blank would end it there.
    const written = address.replace(/[)" ]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)
    return { text: `${before}[${label}](${written})${after}`, start: start + 1, end: start + 1 + label.length }
  }
  const { length } = mark
  if (before.endsWith(mark) && after.startsWith(mark)) {
    return { text: before.slice(0, -length) + chosen + after.slice(length), start: start - length, end: end - length }
  }
  // Blanks at the ends stay outside: a mark beside a blank is none.
  const from = start + chosen.length - chosen.trimStart().length
  const to = Math.max(from, start + chosen.trimEnd().length)
  const marked = text.slice(0, from) + mark + text.slice(from, to) + mark + text.slice(to)
  return { text: marked, start: from + length, end: to + length }
}

/** By the physical key: with a Russian layout the letter is another one. */
export function markOfKey({ code, shiftKey, ctrlKey, metaKey }: Partial<KeyboardEvent>): MarkdownMark | undefined {
  const letter = /^Key([A-Z])$/.exec(code ?? "")?.[1]?.toLowerCase()
  if (!letter || !(ctrlKey || metaKey)) return undefined
  return MARKDOWN_MARKS.find(({ key }) => key.toLowerCase() === letter && (key !== key.toLowerCase()) === shiftKey)
}
