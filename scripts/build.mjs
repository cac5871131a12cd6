/*
 * Runs Vite's build after the setup steps, passing its arguments on.
 */
import { installPackages, needNode, tool } from "./setup.mjs"

needNode()
installPackages()
tool("vite", ["build", ...process.argv.slice(2)])
