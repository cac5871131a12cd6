import { mkdirSync, readdirSync, rmSync } from "node:fs"
import { join, resolve } from "node:path"
import { attempt, installBrowser, installPackages, needNode, tool } from "./setup.mjs"

needNode()
installPackages()
await installBrowser()

const folder = resolve(".run", `test-${process.pid}`)
mkdirSync(folder, { recursive: true })
// What a failed run tells about its journeys stays until the next one.
for (const name of readdirSync(".run")) {
  const [, pid] = name.match(/^test-(\d+)$/) ?? []
  if (pid && !isRunning(Number(pid))) rmSync(join(".run", name), { recursive: true, force: true })
}
process.on("exit", (code) => rmSync(code ? join(folder, "site") : folder, { recursive: true, force: true }))

function isRunning(pid) {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

tool("biome", ["ci"])
await import("./import-rules.mjs")
tool("tsc", ["--noEmit"])
// Whoever has to mend something wants to know all of it.
const units = attempt("vitest", ["run"])
process.env.VM_OUT_DIR = resolve(folder, "site")
tool("vite", ["build"])
process.env.VM_SITE_DIR = process.env.VM_OUT_DIR
const journeys = attempt("playwright", ["test", "--output", resolve(folder, "results")])
process.exit(units || journeys)
