/*
 * A Vite plugin that reports the first screen's weight after a build: it picks the entry chunks
 * and those holding either listed module, follows their imports and adds up the compressed sizes.
 */
import { gzipSync } from "node:zlib"
import type { Plugin } from "vite"
import { chunkFiles } from "./chunk-files.ts"

const FIRST_SCREENS = ["/shell/app-root.tsx", "/account/auth-screen.tsx"]

/** Prints what a new visitor's browser loads before the sign-in form stands there: it grows unnoticed. */
export function firstScreenSize(): Plugin {
  return {
    name: "first-screen-size",
    apply: "build",
    writeBundle(_, bundle) {
      const files = chunkFiles(
        bundle,
        ({ isEntry, moduleIds }) =>
          isEntry || moduleIds.some((id) => FIRST_SCREENS.some((screen) => id.endsWith(screen))),
      )
      let bytes = 0
      for (const name of files) {
        const file = bundle[name]
        // A chunk keeps its text in code, a stylesheet in source.
        if (file) bytes += gzipSync(file.type === "chunk" ? file.code : file.source, { level: 9 }).length
      }
      console.log(`\nThe first screen loads ${(bytes / 1000).toFixed(1)} kB of script and styles, compressed.`)
    },
  }
}
