import { join } from "node:path"
import type { Plugin } from "vite"

const LOADER = join(import.meta.dirname, "../client/src/core/base/load-part.ts")

/** A part of the client that gets lost on the way is asked for again. */
export function lostParts(): Plugin {
  return {
    name: "lost-parts",
    apply: "build",
    config: () => ({
      build: {
        modulePreload: {
          // For a chunk that is one file alone Vite's list is empty, and that file would not be asked for again.
          resolveDependencies: (file, files, { hostType }) => (hostType === "js" && !files.length ? [file] : files),
        },
      },
    }),
    transform: {
      filter: { id: /\0vite\/preload-helper\.js$/ },
      handler: (code) => `import { askAgain } from ${JSON.stringify(LOADER)}
        ${code.replace("export const __vitePreload", "const load")}
        export const __vitePreload = askAgain(load)`,
    },
  }
}
