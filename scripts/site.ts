import { createHash } from "node:crypto"
import { createReadStream, existsSync, readdirSync, readFileSync } from "node:fs"
import { cp, readdir, readFile, writeFile } from "node:fs/promises"
import { dirname, extname, join, relative, resolve, sep } from "node:path"
import { fileURLToPath } from "node:url"
import { build, type Connect, loadEnv, type Plugin, type Rolldown } from "vite"

const PUBLIC = resolve(import.meta.dirname, "../public")
const WORKER = "sw.ts"
/** A folder's script bears its name; whatever else lies there is a part of it. */
const isScript = (path: string) => {
  const [name = "", folder] = path.split(sep).reverse()
  return /\.ts$/.test(name) && !/\.(test|d)\.ts$/.test(name) && (!folder || name === `${folder}.ts`)
}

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

/** The page's security policy lets no other script in it run. */
export function allowScript(html: string, script: string): string {
  const hash = createHash("sha256").update(script).digest("base64")
  return html.replace("script-src 'self'", `$& 'sha256-${hash}'`)
}

/**
 * Puts the security policy into the built page, and the boot guard: what asks for lost files can't be lost itself there. The
 * development server needs inline scripts, so it has no policy.
 */
export function startPage(): Plugin {
  let env: Record<string, string> = {}
  const guard = readFileSync(join(PUBLIC, "boot-guard.js"), "utf8")
  return {
    name: "start-page",
    apply: "build",
    configResolved(config) {
      env = loadEnv(config.mode, config.envDir || config.root, "VITE_")
    },
    // After the character set, which browsers look for in the first 1024 bytes only.
    transformIndexHtml(html) {
      const meta = `$&\n    <meta http-equiv="Content-Security-Policy" content="${policy(env)}" />`
      return allowScript(html.replace('<meta charset="utf-8" />', meta), guard)
        .replace('<script src="/boot-guard.js">', () => `<script>${guard}`)
        .replace(/<script type="module"|<link rel="stylesheet"/g, "$& data-start")
    },
  }
}

async function standalone(file: string, define: Record<string, string> = {}): Promise<string> {
  const [built] = (await build({
    configFile: false,
    logLevel: "warn",
    publicDir: false,
    resolve: { tsconfigPaths: true },
    define: { "process.env.NODE_ENV": '"production"', ...define },
    build: { write: false, target: "es2022", lib: { entry: file, formats: ["iife"], name: "_" } },
  })) as Rolldown.RolldownOutput[]
  return built!.output[0].code
}

const KEPT = /\.(html|js|css|png|svg|ico|woff2)$|^stickers\//
const WORKERS = /^(sw|hub-sw|push-sw)\.js$/
/** These keep their names: an update takes them from no page that is open. */
const LARGE = /^ml\//

/** What a browser keeps of the built site, to start without a network. */
async function keptFiles(site: string) {
  const entries = await readdir(site, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name))
  const urls = files.map((file) => relative(site, file).replaceAll(sep, "/")).filter((url) => KEPT.test(url))
  return Promise.all(
    urls
      .filter((url) => !WORKERS.test(url) && !LARGE.test(url))
      .sort()
      .map(async (url) => {
        // Built files carry a hash of their content in the name.
        if (url.startsWith("assets/")) return { url, revision: null }
        const content = await readFile(join(site, url))
        return { url, revision: createHash("md5").update(content).digest("hex") }
      }),
  )
}

/** In place of the worker that a built client left at this address: that one would go on showing its build. */
const NO_WORKER = `addEventListener("install", () => skipWaiting())
addEventListener("activate", async () => {
  for (const name of await caches.keys()) await caches.delete(name)
  await registration.unregister()
  for (const page of await clients.matchAll()) page.navigate(page.url)
})`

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
        const file = join(entry.parentPath, entry.name)
        if (!entry.isFile() || !isScript(relative(PUBLIC, file)) || entry.name === WORKER) continue
        const fileName = file.slice(PUBLIC.length + 1).replace(/\.ts$/, ".js")
        this.emitFile({ type: "asset", fileName, source: await standalone(file) })
      }
    },
    async writeBundle() {
      await cp(PUBLIC, outDir, { recursive: true, filter: (source) => !/\.tsx?$/.test(source) })
      // Last of all: it lists the others.
      const files = JSON.stringify(await keptFiles(outDir))
      await writeFile(join(outDir, "sw.js"), await standalone(join(PUBLIC, WORKER), { FILES: files }))
    },
    configureServer(server) {
      const serve: Connect.NextHandleFunction = async (request, response, next) => {
        const path = request.url?.split("?")[0] ?? ""
        // The same page for every order.
        if (/^\/pay\/[^.]+$/.test(path)) request.url = "/pay/index.html"
        const source = join(PUBLIC, path.replace(/\.js$/, ".ts"))
        if (!path.endsWith(".js") || !source.startsWith(PUBLIC) || !existsSync(source)) return next()
        response.setHeader("Content-Type", "text/javascript; charset=utf-8")
        response.end(path === "/sw.js" ? NO_WORKER : await standalone(source))
      }
      // A script that can't be built must not end the server.
      server.middlewares.use((...args) => void Promise.resolve(serve(...args)).catch(args[2]))
    },
  }
}

/** What libraries load by themselves, under its own name: a folder of the site, and whose files lie there. */
const LIBRARY_FILES = {
  // Finds people in pictures; most of it is 11 MB large.
  ml: ["@mediapipe/tasks-vision/vision_wasm_internal.js", /^vision_wasm_internal\.(js|wasm)$/],
  // Without them scans stay blank in a PDF, without an error.
  "pdf/wasm": ["pdfjs-dist/wasm/openjpeg.wasm", /\.wasm$/],
  "pdf/fonts": ["pdfjs-dist/standard_fonts/FoxitSymbol.pfb", /\.(pfb|ttf)$/],
} as const

export function libraryFiles(): Plugin {
  const folders = Object.entries(LIBRARY_FILES).map(([to, [file, wanted]]) => {
    const from = dirname(fileURLToPath(import.meta.resolve(file)))
    return { to, from, names: readdirSync(from).filter((name) => wanted.test(name)) }
  })
  let outDir = ""
  return {
    name: "library-files",
    configResolved(config) {
      outDir = resolve(config.root, config.build.outDir)
    },
    async writeBundle() {
      for (const { to, from, names } of folders) {
        for (const name of names) await cp(join(from, name), join(outDir, to, name))
      }
    },
    configureServer(server) {
      for (const { to, from, names } of folders) {
        server.middlewares.use(`/${to}`, (request, response, next) => {
          const name = names.find((file) => request.url?.split("?")[0] === `/${file}`)
          if (!name) return next()
          const type = { ".js": "text/javascript", ".wasm": "application/wasm" }[extname(name)]
          response.setHeader("Content-Type", type ?? "application/octet-stream")
          createReadStream(join(from, name)).pipe(response)
        })
      }
    },
  }
}
