import { spawn } from "node:child_process"
import { join } from "node:path"
import { installPackages, needNode, root, tool } from "./setup.mjs"

needNode()
installPackages()
const port = process.env.PORT ?? "8080"
const service = spawn(process.execPath, [join(root, "node_modules/.bin/tsx"), "watch", "service/main.ts"], {
  cwd: root,
  stdio: "inherit",
  env: { VM_DATA_DIR: ".data", ...process.env, PORT: String(Number(port) + 1) },
})
process.on("exit", () => service.kill())
tool("vite", ["--port", port, "--strictPort"], {
  env: { ...process.env, VM_SERVICE: `http://localhost:${Number(port) + 1}` },
})
