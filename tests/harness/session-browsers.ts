import { createServer as createHttpServer } from "node:http"
import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net"
import { fileURLToPath } from "node:url"
import { type BrowserContext, chromium, type Page } from "playwright"
import { build, type Rolldown } from "vite"
import { findChromium } from "../../scripts/chromium.mjs"

const ROOT = fileURLToPath(new URL("../..", import.meta.url))

/** A mirror that can die or fall silent while the service behind it lives on. */
export interface Mirror {
  origin: string
  /** Refuses connections and cuts those that stand. */
  down(): Promise<void>
  up(): Promise<void>
  /** The realtime connections that stand carry nothing any more, and nobody is told. */
  freeze(): void
}

export async function openMirror(servicePort: number): Promise<Mirror> {
  const links = new Set<Socket>()
  const realtime = new Set<Socket>()
  let server: Server
  let port = 0
  const up = () =>
    new Promise<void>((resolve) => {
      server = createServer((near) => {
        const far = connect(servicePort, "127.0.0.1")
        near.once("data", (bytes) => {
          if (bytes.includes("/socket.io/")) realtime.add(near).add(far)
        })
        for (const [from, to] of [
          [near, far],
          [far, near],
        ] as const) {
          links.add(from)
          from.pipe(to)
          from.on("error", () => to.destroy())
          from.on("close", () => {
            links.delete(from)
            to.destroy()
          })
        }
      })
      server.listen(port, "127.0.0.1", () => {
        port = (server.address() as AddressInfo).port
        resolve()
      })
    })
  await up()
  return {
    origin: `http://localhost:${port}`,
    up,
    down: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        for (const link of links) link.destroy()
      }),
    freeze() {
      for (const link of realtime) link.unpipe()
    },
  }
}

/** Browsers that run the client without any screen, each with a storage of its own. `page`: the script in this folder. */
export async function openBrowsers(mirrors: string[], page = "session-page.ts") {
  process.env.VITE_API_BASES = mirrors.join(",")
  const { output } = (await build({
    root: ROOT,
    configFile: false,
    logLevel: "warn",
    resolve: { tsconfigPaths: true },
    build: {
      write: false,
      minify: false,
      target: "es2022",
      rolldownOptions: { input: `${ROOT}tests/harness/${page}`, output: { codeSplitting: false } },
    },
  })) as Rolldown.RolldownOutput
  // A page that a test only makes up is not let near the addresses of this machine.
  const site = createHttpServer(({ url }, answer) => {
    const script = output.find(({ fileName }) => url === `/${fileName}`)
    answer.setHeader("Content-Type", script ? "text/javascript" : "text/html")
    if (!script) answer.end(`<!doctype html><script type="module" src="/${output[0].fileName}"></script>`)
    else answer.end(script.type === "chunk" ? script.code : script.source)
  })
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve))
  const options = { executablePath: findChromium() }
  const browser = await chromium.launch(options)
  const openTab = async (context: BrowserContext): Promise<Page> => {
    const page = await context.newPage()
    await page.goto(`http://localhost:${(site.address() as AddressInfo).port}`)
    return page
  }

  return {
    newPage: async () => openTab(await browser.newContext()),
    /** Another tab beside this page. */
    openTab: (page: Page) => openTab(page.context()),
    /** A browser that keeps its storage in the folder: it can be closed and started again. */
    startBrowser: async (folder: string) => openTab(await chromium.launchPersistentContext(folder, options)),
    async close() {
      await browser.close()
      site.close()
    },
  }
}
