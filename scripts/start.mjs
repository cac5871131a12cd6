import "./build.mjs"
import { tool } from "./setup.mjs"

process.env.VM_SITE_DIR ??= "dist"
process.env.VM_DATA_DIR ??= ".data"
tool("tsx", ["service/main.ts"])
