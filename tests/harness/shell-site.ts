import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import react from "@vitejs/plugin-react"
import { build, type Plugin } from "vite"
import { openService } from "./service.ts"

const standIns: Plugin = {
  name: "stand-ins",
  enforce: "pre",
  resolveId: (id) => (id === "@/screens.ts" ? join(import.meta.dirname, "../fakes/shell-screens.tsx") : undefined),
}

/** The client with stand-ins for the rooms around the shell, on a service of its own. */
export async function startShellSite() {
  const siteDir = await mkdtemp(join(tmpdir(), "vm-shell-"))
  await build({
    configFile: false,
    root: join(import.meta.dirname, "../../client"),
    publicDir: "../public",
    logLevel: "error",
    plugins: [standIns, react()],
    resolve: { tsconfigPaths: true },
    css: { modules: { localsConvention: "camelCaseOnly" } },
    build: {
      outDir: siteDir,
      emptyOutDir: true,
      target: "es2022",
      minify: false,
      // A room without a stand-in is one that isn't there.
      rolldownOptions: { shimMissingExports: true },
    },
  })
  const service = await openService({ siteDir })
  return {
    ...service,
    async close() {
      await service.close()
      await rm(siteDir, { recursive: true, force: true })
    },
  }
}
