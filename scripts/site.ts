import { existsSync } from "node:fs"
import { cp, readdir } from "node:fs/promises"
import { join, resolve } from "node:path"
import { build, type Connect, loadEnv, type Plugin, type Rolldown } from "vite"

const PUBLIC = resolve(import.meta.dirname, "../public")
const isScript = (name: string) => /\.ts$/.test(name) && !/\.(test|d)\.ts$/.test(name)

const originOf = (address = "") => (URL.canParse(address) ? new URL(address).origin : "")

function policy(env: Record<string, string | undefined>): string {
  const captcha = ` ${originOf(env.VITE_CAPTCHA_SCRIPT)}`.trimEnd()
  // A local build's mirrors speak plain http; nowhere else is that let through.
  const mirrors = (env.VITE_API_BASES ?? "").split(",").map(originOf)
  const local = mirrors.filter((origin) => /^http:\/\/localhost(:\d+)?$/.test(origin))
  const http = local.map((origin) => ` ${origin}`).join("")
  const ws = http.replaceAll("http:", "ws:")
  return [
    "default-src 'self'",
    "base-uri 'self'",
    "object-src 'none'",
    "form-action 'self'",
    `script-src 'self' 'wasm-unsafe-eval'${captcha}`,
    "script-src-attr 'none'",
    "style-src 'self' 'unsafe-inline'",
    "font-src 'self' https: data:",
    `img-src 'self' data: blob: https:${http}`,
    `media-src 'self' blob: https:${http}`,
    `connect-src 'self' blob: wss: https:${http}${ws}`,
    "worker-src 'self' blob:",
    "frame-src 'self' https:",
  ].join("; ")
}

/** Puts the security policy into the built page. The development server needs inline scripts, so it has none. */
export function startPage(): Plugin {
  let env: Record<string, string> = {}
  return {
    name: "start-page",
    apply: "build",
    configResolved(config) {
      env = loadEnv(config.mode, config.envDir || config.root, "VITE_")
    },
    // After the character set, which browsers look for in the first 1024 bytes only.
    transformIndexHtml: (html) =>
      html.replace(
        '<meta charset="utf-8" />',
        `$&\n    <meta http-equiv="Content-Security-Policy" content="${policy(env)}" />`,
      ),
  }
}

async function standalone(file: string): Promise<string> {
  const [built] = (await build({
    configFile: false,
    logLevel: "warn",
    publicDir: false,
    resolve: { tsconfigPaths: true },
    build: { write: false, target: "es2022", lib: { entry: file, formats: ["iife"], name: "_" } },
  })) as Rolldown.RolldownOutput[]
  return built!.output[0].code
}

/** What the site serves beside the client: each script one file with its fixed name, the rest as it is. */
export function publicFiles(): Plugin {
  let outDir = ""
  return {
    name: "public-files",
    configResolved(config) {
      outDir = resolve(config.root, config.build.outDir)
    },
    async generateBundle() {
      const entries = await readdir(PUBLIC, { recursive: true, withFileTypes: true })
      for (const entry of entries) {
        if (!entry.isFile() || !isScript(entry.name)) continue
        const file = join(entry.parentPath, entry.name)
        const fileName = file.slice(PUBLIC.length + 1).replace(/\.ts$/, ".js")
        this.emitFile({ type: "asset", fileName, source: await standalone(file) })
      }
    },
    async writeBundle() {
      await cp(PUBLIC, outDir, { recursive: true, filter: (source) => !source.endsWith(".ts") })
    },
    configureServer(server) {
      const serve: Connect.NextHandleFunction = async (request, response, next) => {
        const path = request.url?.split("?")[0] ?? ""
        const source = join(PUBLIC, path.replace(/\.js$/, ".ts"))
        if (!path.endsWith(".js") || !source.startsWith(PUBLIC) || !existsSync(source)) return next()
        response.setHeader("Content-Type", "text/javascript; charset=utf-8")
        response.end(await standalone(source))
      }
      // A script that can't be built must not end the server.
      server.middlewares.use((...args) => void Promise.resolve(serve(...args)).catch(args[2]))
    },
  }
}
