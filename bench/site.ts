/*
 * Builds with Vite what the bench serves and weighs: the client, an empty twin of its start page,
 * and the lab page. It also bundles the bare libraries in memory to learn their compressed size.
 */
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"
import { gzipSync } from "node:zlib"
import react from "@vitejs/plugin-react"
import { build, type InlineConfig, type Rolldown } from "vite"

const HERE = fileURLToPath(new URL(".", import.meta.url))

export const compressedSize = (content: string | Uint8Array) => gzipSync(content, { level: 9 }).length

const page = (input: string, options: InlineConfig["build"]): InlineConfig => ({
  root: HERE,
  base: "/bench/",
  configFile: false,
  logLevel: "error",
  plugins: [react()],
  resolve: { tsconfigPaths: true },
  css: { modules: { localsConvention: "camelCaseOnly" } },
  build: { target: "es2022", rolldownOptions: { input: join(HERE, input) }, ...options },
})

/** The client as it is served, an empty page of the same build, and the pages of the bench. */
export async function buildSite(outDir: string): Promise<void> {
  process.env.VM_OUT_DIR = outDir
  await build({ configFile: join(HERE, "../vite.config.ts"), logLevel: "error" })
  const start = readFileSync(join(outDir, "index.html"), "utf8")
  // Takes out the module script and leaves the rest of the built page, so the floor has the same
  // markup without the app. Needs the client's build to be finished.
  writeFileSync(join(outDir, "empty.html"), start.replace(/<script type="module"[^>]*><\/script>/, ""))
  await build(page("lab.html", { outDir: join(outDir, "bench") }))
}

/** Compressed. */
export async function librariesSize(): Promise<number> {
  // With `write: false` nothing reaches the disk; the first output is the bundle's code.
  const { output } = (await build(page("libraries.ts", { write: false }))) as Rolldown.RolldownOutput
  return compressedSize(output[0].code)
}
