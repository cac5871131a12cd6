import { mkdirSync, rmSync } from "node:fs"
import { resolve } from "node:path"
import { installBrowser, installPackages, needNode, tool } from "./setup.mjs"

needNode()
installPackages()
await installBrowser()

const folder = resolve(".run", `test-${process.pid}`)
mkdirSync(folder, { recursive: true })
process.on("exit", () => rmSync(folder, { recursive: true, force: true }))

tool("biome", ["ci"])
await import("./import-rules.mjs")
tool("tsc", ["--noEmit"])
tool("vitest", ["run"])
process.env.VM_OUT_DIR = resolve(folder, "site")
tool("vite", ["build"])
process.env.VM_SITE_DIR = process.env.VM_OUT_DIR
tool("playwright", ["test", "--output", resolve(folder, "results")])
