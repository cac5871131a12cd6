import { spawnSync } from "node:child_process"
import { existsSync, statSync } from "node:fs"
import { dirname, join } from "node:path"
import { fileURLToPath } from "node:url"

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

export function run(command, args, options = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", ...options })
  return result.error ? 127 : (result.status ?? 1)
}

/** Ends with one sentence that says what is missing. */
export function fail(text) {
  console.error(`\n${text}`)
  process.exit(1)
}

/** A tool from node_modules; ends the run when it fails. */
export function tool(name, args, options) {
  const code = run(process.execPath, [join(root, "node_modules/.bin", name), ...args], options)
  if (code !== 0) process.exit(code)
}

export function needNode() {
  const [major, minor] = process.versions.node.split(".").map(Number)
  if (major < 20 || (major === 20 && minor < 19)) fail(`Node.js 20.19 or newer is needed; this is ${process.version}.`)
}

export function installPackages() {
  const stamp = join(root, "node_modules/.package-lock.json")
  if (existsSync(stamp) && statSync(stamp).mtimeMs >= statSync(join(root, "package-lock.json")).mtimeMs) return
  const npm = process.env.npm_execpath
  const args = ["ci", "--no-audit", "--no-fund"]
  const code = npm ? run(process.execPath, [npm, ...args]) : run("npm", args)
  if (code !== 0) fail("The packages could not be installed: see npm's message above.")
}

const debian = (names) => {
  const sudo = process.getuid?.() === 0 ? [] : ["sudo", "-n"]
  const apt = (...args) => {
    const [command, ...rest] = [...sudo, "apt-get", "-qq", ...args]
    return run(command, rest, { env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } }) === 0
  }
  return apt("update") && apt("install", "-y", ...names)
}

const hasEmoji = () => {
  const found = spawnSync("fc-list", [":lang=und-zsye"], { encoding: "utf8" })
  return Boolean(found.stdout?.trim())
}

export async function installBrowser() {
  const { findChromium } = await import("./chromium.mjs")
  const missing = []
  if (!findChromium()) missing.push("chromium")
  if (process.platform === "linux" && !hasEmoji()) missing.push("fonts-noto-color-emoji")
  if (missing.length && process.platform === "linux") debian(missing)
  if (findChromium()) return
  const { chromium } = await import("playwright")
  if (existsSync(chromium.executablePath())) return
  if (run(process.execPath, [join(root, "node_modules/.bin/playwright"), "install", "chromium"]) !== 0)
    fail("The tests need a Chromium: install one, or name it in the setting CHROMIUM_PATH.")
}
