/*
 * Starts the service under tsx watch and Vite's development server in front of it, on neighbouring
 * ports: 8081 and 8080 by default.
 */
import { spawn } from "node:child_process"
import { fail, installPackages, needNode } from "./setup.mjs"

needNode()
installPackages()
const port = Number(process.env.PORT || 8080)
const service = spawn(process.execPath, ["node_modules/.bin/tsx", "watch", "service/main.ts"], {
  stdio: ["ignore", "inherit", "inherit"],
  env: { VM_DATA_DIR: ".data", VITE_SITE_ORIGIN: `http://localhost:${port}`, ...process.env, PORT: String(port + 1) },
})
process.on("exit", () => service.kill())
// A signal alone would end the process without its exit event, and the service would stay behind.
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => process.exit())

process.env.VM_SERVICE = `http://localhost:${port + 1}`
const { createServer } = await import("vite")
try {
  const server = await createServer({ configFile: "vite.config.ts", server: { port, strictPort: true } })
  await server.listen()
  server.printUrls()
} catch (error) {
  fail(error.message)
}
