import { createReadStream } from "node:fs"
import { cp, mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises"
import { tmpdir } from "node:os"
import { basename, extname, join, resolve } from "node:path"
import { build, type Connect, loadEnv, type Plugin } from "vite"

const PUBLIC = resolve(import.meta.dirname, "../public")
const isScript = (name: string) => /\.ts$/.test(name) && !/\.(test|d)\.ts$/.test(name)

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".woff2": "font/woff2",
}

function policy(env: Record<string, string>): string {
  const captcha = env.VITE_CAPTCHA_SCRIPT?.startsWith("https://") ? ` ${new URL(env.VITE_CAPTCHA_SCRIPT).origin}` : ""
  // A local build's mirrors speak plain http; nowhere else is that let through.
  const local = (env.VITE_API_BASES ?? "").split(",").filter((base) => /^http:\/\/localhost(:\d+)?$/.test(base))
  const http = local.map((base) => ` ${base}`).join("")
  const ws = local.map((base) => ` ${base.replace("http", "ws")}`).join("")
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
    transformIndexHtml: () => [
      {
        tag: "meta",
        attrs: { "http-equiv": "Content-Security-Policy", content: policy(env) },
        injectTo: "head-prepend",
      },
    ],
  }
}

async function standalone(file: string): Promise<string> {
  const name = basename(file, ".ts")
  const outDir = await mkdtemp(join(tmpdir(), "vm-public-"))
  try {
    await build({
      configFile: false,
      logLevel: "warn",
      publicDir: false,
      resolve: { tsconfigPaths: true },
      build: {
        outDir,
        target: "es2022",
        lib: { entry: file, formats: ["iife"], name: "_", fileName: () => `${name}.js` },
      },
    })
    return await readFile(join(outDir, `${name}.js`), "utf8")
  } finally {
    await rm(outDir, { recursive: true, force: true })
  }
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
      const entries = await readdir(PUBLIC, { recursive: true, withFileTypes: true }).catch(() => [])
      for (const entry of entries) {
        if (!entry.isFile() || !isScript(entry.name)) continue
        const file = join(entry.parentPath, entry.name)
        const fileName = file.slice(PUBLIC.length + 1).replace(/\.ts$/, ".js")
        this.emitFile({ type: "asset", fileName, source: await standalone(file) })
      }
    },
    async writeBundle() {
      const found = await stat(PUBLIC).catch(() => null)
      if (found) await cp(PUBLIC, outDir, { recursive: true, filter: (source) => !source.endsWith(".ts") })
    },
    configureServer(server) {
      const serve: Connect.NextHandleFunction = async (request, response, next) => {
        const path = decodeURIComponent(new URL(request.url ?? "/", "http://x").pathname)
        const file = join(PUBLIC, path)
        if (!file.startsWith(PUBLIC)) return next()
        if (extname(file) === ".js" && (await stat(file.replace(/\.js$/, ".ts")).catch(() => null))) {
          response.setHeader("Content-Type", "text/javascript; charset=utf-8")
          return response.end(await standalone(file.replace(/\.js$/, ".ts")))
        }
        const found = await stat(file).catch(() => null)
        if (!found?.isFile()) return next()
        response.setHeader("Content-Type", TYPES[extname(file)] ?? "application/octet-stream")
        createReadStream(file).pipe(response)
      }
      // An address that can't be read must not end the server.
      server.middlewares.use((...args) => void Promise.resolve(serve(...args)).catch(args[2]))
    },
  }
}
