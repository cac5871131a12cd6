/*
 * Prepares Node, packages and browser, then starts main.ts with the same arguments.
 */
import { installBrowser, installPackages, needNode, tool } from "../scripts/setup.mjs"

needNode()
installPackages()
await installBrowser()
tool("tsx", ["bench/main.ts", ...process.argv.slice(2)])
