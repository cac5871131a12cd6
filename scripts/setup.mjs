import { spawnSync } from "node:child_process"
import { existsSync, statSync } from "node:fs"
import { join } from "node:path"
import { fileURLToPath } from "node:url"

// Wherever it is started from.
process.chdir(fileURLToPath(new URL("..", import.meta.url)))

function run(command, args, options = {}) {
  const result = spawnSync(command, args, { stdio: "inherit", ...options })
  return result.error ? 127 : (result.status ?? 1)
}

/** Ends with one sentence that says what is missing. */
export function fail(text) {
  console.error(`\n${text}`)
  process.exit(1)
}

/** A tool from node_modules; returns how it ended. */
export const attempt = (name, args) => run(process.execPath, [join("node_modules/.bin", name), ...args])

/** Ends the run when the tool fails. */
export function tool(name, args) {
  const code = attempt(name, args)
  if (code !== 0) process.exit(code)
}

export function needNode() {
  const [major, minor] = process.versions.node.split(".").map(Number)
  if (major < 20 || (major === 20 && minor < 19)) fail(`Node.js 20.19 or newer is needed; this is ${process.version}.`)
}

export function installPackages() {
  const stamp = "node_modules/.package-lock.json"
  if (existsSync(stamp) && statSync(stamp).mtimeMs >= statSync("package-lock.json").mtimeMs) return
  const npm = process.env.npm_execpath
  const args = ["ci", "--no-audit", "--no-fund"]
  const code = npm ? run(process.execPath, [npm, ...args]) : run("npm", args)
  if (code !== 0) fail("The packages could not be installed: see npm's message above.")
}

/** Asks for no password: the tests also run where nobody could type it. */
function installFromDebian(names) {
  const sudo = process.getuid?.() === 0 ? [] : ["sudo", "-n"]
  const apt = (...args) => {
    const [command, ...rest] = [...sudo, "apt-get", "-qq", ...args]
    return run(command, rest, { env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" } }) === 0
  }
  return apt("update") && apt("install", "-y", ...names)
}

const hasEmoji = () => Boolean(spawnSync("fc-list", [":lang=und-zsye"], { encoding: "utf8" }).stdout?.trim())

export async function installBrowser() {
  const { findChromium } = await import("./chromium.mjs")
  if (process.platform === "linux") {
    const missing = []
    if (!findChromium()) missing.push("chromium-headless-shell")
    if (!hasEmoji()) missing.push("fontconfig", "fonts-noto-color-emoji")
    if (missing.length) installFromDebian(missing)
    if (!hasEmoji()) console.warn("Emoji will be boxes: the font fonts-noto-color-emoji is missing.")
  }
  const { chromium } = await import("playwright")
  if (!findChromium() && !existsSync(chromium.executablePath())) {
    run(process.execPath, ["node_modules/.bin/playwright", "install", "chromium"])
  }
  const file = findChromium() ?? chromium.executablePath()
  // One that is there can still lack a library, or only tell where to get the real one.
  if (spawnSync(file, ["--version"]).status === 0) return
  fail(`The tests need a Chromium, and ${file} does not run: install one (apt install chromium) or set CHROMIUM_PATH.`)
}
