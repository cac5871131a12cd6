import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import react from "@vitejs/plugin-react"
import { build, type InlineConfig, type Plugin, type Rolldown } from "vite"

const ROOT = join(import.meta.dirname, "../..")

const standIns: Plugin = {
  name: "stand-ins",
  enforce: "pre",
  resolveId: (id) => (/^@\/(first-)?screens\.ts$/.test(id) ? join(ROOT, "tests/fakes/shell-screens.tsx") : undefined),
}

async function buildSite(options: InlineConfig): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "vm-site-"))
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }))
  await build({
    configFile: false,
    logLevel: "error",
    resolve: { tsconfigPaths: true },
    ...options,
    build: { outDir: folder, emptyOutDir: true, target: "es2022", minify: false, ...options.build },
  })
  return folder
}

/** Built when it is first needed, once in each process. */
function once<T>(make: () => Promise<T>): () => Promise<T> {
  let made: Promise<T> | undefined
  return () => {
    made ??= make()
    return made
  }
}

/** Folders with the client as it is seldom seen. */
export const sites = {
  "stand-ins": once(() =>
    buildSite({
      root: join(ROOT, "client"),
      publicDir: "../public",
      plugins: [standIns, react()],
      css: { modules: { localsConvention: "camelCaseOnly" } },
      // A screen without a stand-in is one that isn't there.
      build: { rolldownOptions: { shimMissingExports: true } },
    }),
  ),
  none: once(() =>
    buildSite({
      root: ROOT,
      publicDir: false,
      // The mirrors of each test are others.
      define: { "import.meta.env.VITE_API_BASES": "globalThis.MIRRORS" },
      build: {
        rolldownOptions: {
          input: join(ROOT, "tests/harness/engine-page.ts"),
          output: { codeSplitting: false, entryFileNames: "engine.js" },
        },
      },
    }),
  ),
}

/** The script of `enter-page.ts`. */
export const enterScript = once(async () => {
  const { output } = (await build({
    root: ROOT,
    configFile: false,
    logLevel: "error",
    resolve: { tsconfigPaths: true },
    build: {
      write: false,
      target: "es2022",
      rolldownOptions: { input: join(ROOT, "tests/harness/enter-page.ts"), output: { codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput
  return output[0].code
})

/** What a page without screens starts with. */
export function writeStartPage(site: string, mirrors: string[]): void {
  const scripts = `<script>MIRRORS = "${mirrors.join()}"</script><script type="module" src="/engine.js"></script>`
  writeFileSync(join(site, "index.html"), `<!doctype html>${scripts}`)
}
