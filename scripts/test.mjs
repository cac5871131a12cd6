import { mkdirSync, readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { attempt, installBrowser, installPackages, needNode, tool } from "./setup.mjs"

needNode()
installPackages()
await installBrowser()

// What a failed run tells about its journeys stays there until the next one.
const folder = join(".run", `test-${process.pid}`)
mkdirSync(folder, { recursive: true })
for (const name of readdirSync(".run")) {
  const [, pid] = name.match(/^test-(\d+)$/) ?? []
  if (pid && !isRunning(Number(pid))) rmSync(join(".run", name), { recursive: true, force: true })
}
process.on("exit", (code) => code || rmSync(folder, { recursive: true, force: true }))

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
const journeys = attempt("playwright", ["test", "--output", folder])
process.exit(units || journeys)
