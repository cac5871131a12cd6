import { mkdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { installBrowser, installPackages, needNode, root, tool } from "./setup.mjs"

needNode()
installPackages()
await installBrowser()

const folder = join(root, ".run", `test-${process.pid}`)
mkdirSync(folder, { recursive: true })
process.on("exit", () => rmSync(folder, { recursive: true, force: true }))

tool("biome", ["ci"])
tool("tsc", ["--noEmit"])
tool("vitest", ["run"])
process.env.VM_OUT_DIR = join(folder, "site")
tool("vite", ["build"])
process.env.VM_SITE_DIR = process.env.VM_OUT_DIR
tool("playwright", ["test", "--output", join(folder, "results")])
