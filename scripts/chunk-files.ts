import type { Rolldown } from "vite"

/** Files of the chunks that are meant, with all that the browser loads along with them. */
export function chunkFiles(
  bundle: Rolldown.OutputBundle,
  isMeant: (chunk: Rolldown.OutputChunk) => boolean,
): Set<string> {
  const files = new Set<string>()
  const add = (name: string) => {
    const chunk = bundle[name]
    if (files.has(name) || chunk?.type !== "chunk") return
    files.add(name)
    for (const style of chunk.viteMetadata?.importedCss ?? []) files.add(style)
    chunk.imports.forEach(add)
  }
  for (const item of Object.values(bundle)) if (item.type === "chunk" && isMeant(item)) add(item.fileName)
  return files
}
