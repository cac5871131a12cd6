import { mkdtempSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import react from "@vitejs/plugin-react"
import { build, type InlineConfig, type Plugin } from "vite"

const ROOT = join(import.meta.dirname, "../..")

const standIns: Plugin = {
  name: "stand-ins",
  enforce: "pre",
  resolveId: (id) => (id === "@/screens.ts" ? join(ROOT, "tests/fakes/shell-screens.tsx") : undefined),
}

const SITES = {
  "stand-ins": {
    root: join(ROOT, "client"),
    publicDir: "../public",
    plugins: [standIns, react()],
    css: { modules: { localsConvention: "camelCaseOnly" } },
    // A room without a stand-in is one that isn't there.
    build: { rolldownOptions: { shimMissingExports: true } },
  },
  none: {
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
  },
} satisfies Record<string, InlineConfig>

const built = new Map<string, Promise<string>>()

async function buildSite(screens: keyof typeof SITES): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), "vm-site-"))
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }))
  const site: InlineConfig = SITES[screens]
  await build({
    configFile: false,
    logLevel: "error",
    resolve: { tsconfigPaths: true },
    ...site,
    build: { outDir: folder, emptyOutDir: true, target: "es2022", minify: false, ...site.build },
  })
  return folder
}

/** The folder with the client without its rooms, or without any screen. Built once in each process. */
export function siteWith(screens: keyof typeof SITES): Promise<string> {
  const site = built.get(screens) ?? buildSite(screens)
  built.set(screens, site)
  return site
}

/** What a page without screens starts with. */
export function writeStartPage(site: string, mirrors: string[]): void {
  const scripts = `<script>MIRRORS = "${mirrors.join()}"</script><script type="module" src="/engine.js"></script>`
  writeFileSync(join(site, "index.html"), `<!doctype html>${scripts}`)
}
