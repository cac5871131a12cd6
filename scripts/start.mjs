import "./build.mjs"

process.env.VM_SITE_DIR ??= "dist"
process.env.VM_DATA_DIR ??= ".data"
// In this process: ending it would else leave the service behind, with the port in its hands.
const { register } = await import("tsx/esm/api")
register()
await import("../service/main.ts")
