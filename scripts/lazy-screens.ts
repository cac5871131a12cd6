import type { Plugin } from "vite"

/**
 * `screens.ts` and `first-screens.ts` reach the areas by `import()` alone: with a static import an area's screen and all it needs would
 * load with the first page, and a circle of such imports can leave it blank.
 */
export function lazyScreens(): Plugin {
  return {
    name: "lazy-screens",
    apply: "build",
    buildEnd(error) {
      if (error) return
      for (const id of this.getModuleIds()) {
        if (!/\/src\/(first-)?screens\.ts$/.test(id)) continue
        const wrong = this.getModuleInfo(id)?.importedIds.filter((imported) => /\/src\/(?!core\/)/.test(imported))
        if (wrong?.length) this.error(`${id} imports ${wrong.join(", ")}: only with import()`)
      }
    },
  }
}
