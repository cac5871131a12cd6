/** Without what leads into another folder, hides the file or shows its name turned around. */
export const safeFileName = (name: string): string =>
  name.replace(/[\\/\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu, "").replace(/^[.\s]+/, "")

const KIND = /^(?:image|application)\/(jpeg|png|gif|webp|pdf)$/

/** With the ending of what it is: a picture or a PDF that is called ".bat" or ".html" would run when it is opened. */
export function nameByKind(name: string, mime: string): string {
  const safe = safeFileName(name)
  const [, kind = ""] = KIND.exec(mime) ?? []
  const ending = safe.split(".").at(-1)!.toLowerCase().replace("jpg", "jpeg")
  return !safe || !kind || ending === kind ? safe : `${safe}.${kind}`
}

const [HEAD, TAIL] = [38, 16]

/** Short enough for two lines of a bubble; the end tells what kind of file it is. */
export function shortFileName(name: string): string {
  const letters = [...name]
  return letters.length > HEAD + TAIL + 1 ? `${letters.slice(0, HEAD).join("")}…${letters.slice(-TAIL).join("")}` : name
}
