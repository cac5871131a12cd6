import { mkdtemp, rm } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join } from "node:path"
import react from "@vitejs/plugin-react"
import { build, type Plugin } from "vite"
import { startService } from "../service/start.ts"
import { callTestRoute } from "./test-route.ts"

/** Takes the place of the client's screens. */
const standIns = (screens: string): Plugin => ({
  name: "stand-ins",
  enforce: "pre",
  resolveId: (id) => (id === "@/screens.ts" ? join(import.meta.dirname, "fakes", screens) : undefined),
})

/** Builds the client with the screens of a file in tests/fakes/. */
export async function buildSite(siteDir: string, screens: string): Promise<void> {
  await build({
    configFile: false,
    root: join(import.meta.dirname, "../client"),
    publicDir: "../public",
    logLevel: "error",
    plugins: [standIns(screens), react()],
    resolve: { tsconfigPaths: true },
    css: { modules: { localsConvention: "camelCaseOnly" } },
    build: { outDir: siteDir, emptyOutDir: true, target: "es2022", minify: false },
  })
}

/** The client with stand-ins for the rooms around the shell, on a service of its own. */
export async function startShellSite() {
  const siteDir = await mkdtemp(join(tmpdir(), "vm-shell-"))
  await buildSite(siteDir, "shell-screens.tsx")
  const service = await startService({ ports: [0], siteDir, test: true })
  const origin = service.origins[0]!
  return {
    origin,
    test: (route: string, body: object) => callTestRoute(origin, route, body),
    async close() {
      await service.close()
      await rm(siteDir, { recursive: true, force: true })
    },
  }
}
