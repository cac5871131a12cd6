import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import react from "@vitejs/plugin-react"
import { build, type Plugin } from "vite"
import { startService } from "../service/start.ts"

/** Takes the place of the rooms around the shell. */
const standIns: Plugin = {
  name: "stand-ins",
  enforce: "pre",
  resolveId: (id) => (id === "@/screens.ts" ? join(import.meta.dirname, "fakes/shell-screens.tsx") : undefined),
}

/** The client with stand-ins for the rooms around the shell, on a service of its own. */
export async function startShellSite() {
  const siteDir = await mkdtemp(join(tmpdir(), "vm-shell-"))
  await build({
    configFile: false,
    root: join(import.meta.dirname, "../client"),
    publicDir: "../public",
    logLevel: "error",
    plugins: [standIns, react()],
    resolve: { tsconfigPaths: true },
    css: { modules: { localsConvention: "camelCaseOnly" } },
    build: { outDir: siteDir, emptyOutDir: true, target: "es2022", minify: false },
  })
  const service = await startService({ ports: [0], siteDir, test: true })
  const origin = service.origins[0]!
  return {
    origin,
    async test(route: string, body: object) {
      const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) }
      const response = await fetch(`${origin}/test/${route}`, request)
      if (!response.ok) throw new Error(`/test/${route} answered ${response.status}`)
    },
    async close() {
      await service.close()
      await rm(siteDir, { recursive: true, force: true })
    },
  }
}
