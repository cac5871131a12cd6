import type { Plugin } from "vite"

/**
 * `screens.ts` reaches the areas by `import()` alone: with a static import an area's screen and all it needs would
 * load with the first page, and a circle of such imports can leave it blank.
 */
export function lazyScreens(): Plugin {
  return {
    name: "lazy-screens",
    apply: "build",
    buildEnd(error) {
      if (error) return
      for (const id of this.getModuleIds()) {
        if (!id.endsWith("/src/screens.ts")) continue
        const wrong = this.getModuleInfo(id)?.importedIds.filter((one) => /\/src\/(?!core\/)/.test(one))
        if (wrong?.length) this.error(`screens.ts imports ${wrong.join(", ")}: only with import()`)
      }
    },
  }
}
