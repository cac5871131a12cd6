import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { type BrowserContext, chromium, type Page } from "playwright"
import { createServer } from "vite"
import { findChromium } from "../scripts/chromium.mjs"
import { type RunningService, startService } from "../service/start.ts"

/** The modules of the core that every such tab holds, by file name. */
interface Core {
  api: typeof import("../client/src/core/api.ts")
  mirrors: typeof import("../client/src/core/mirrors.ts")
  report: typeof import("../client/src/core/net-report.ts")
  session: typeof import("../client/src/core/session.ts")
  uploads: typeof import("../client/src/core/uploads.ts")
}

declare global {
  var core: Core
}

export interface CoreTabs {
  service: RunningService
  /** A device of its own: storage apart from the others. */
  newDevice(): Promise<BrowserContext>
  /** A tab in which `core` is loaded, without any screen. */
  openTab(device: BrowserContext): Promise<Page>
  /** Calls a test route of the service. */
  test(route: string, body: object): Promise<void>
  close(): Promise<void>
}

/** Real tabs that share one storage, over a service of their own: moving its clock disturbs no other test. */
export async function startCoreTabs(): Promise<CoreTabs> {
  const service = await startService({ ports: [0, 0], test: true, maxFileMb: 2 })
  process.env.VITE_API_BASES = service.origins.join(",")
  const root = join(import.meta.dirname, "../client")
  const modules = { api: "api", mirrors: "mirrors", report: "net-report", session: "session", uploads: "uploads" }
  const page = `<!doctype html><meta charset="utf-8"><script type="module">
    ${Object.entries(modules)
      .map(([name, file]) => `import * as ${name} from "/src/core/${file}.ts"`)
      .join("\n")}
    window.core = { ${Object.keys(modules)} }
  </script>`
  const vite = await createServer({
    configFile: false,
    root,
    cacheDir: join(root, "../node_modules/.vite-core-tabs"),
    logLevel: "error",
    appType: "custom",
    resolve: { tsconfigPaths: true },
    optimizeDeps: { noDiscovery: true },
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null, ws: false, fs: { strict: false } },
    plugins: [
      {
        name: "tab-page",
        // From the server itself: a page that the browser driver makes up may not speak to local addresses.
        configureServer({ middlewares }) {
          middlewares.use("/tab", (_, response) => response.setHeader("Content-Type", "text/html").end(page))
        },
      },
    ],
  })
  await vite.listen()
  const origin = `http://localhost:${(vite.httpServer!.address() as AddressInfo).port}`
  const browser = await chromium.launch({ executablePath: findChromium() })

  return {
    service,
    newDevice: () => browser.newContext(),
    async openTab(device) {
      const tab = await device.newPage()
      await tab.goto(`${origin}/tab`)
      await tab.waitForFunction(() => "core" in window)
      return tab
    },
    async test(route, body) {
      const request = { method: "POST", headers: { "Content-Type": "application/json" }, body: JSON.stringify(body) }
      const response = await fetch(`${service.origins[0]}/test/${route}`, request)
      if (!response.ok) throw new Error(`/test/${route} answered ${response.status}`)
    },
    async close() {
      await browser.close()
      await vite.close()
      await service.close()
    },
  }
}
