import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { build } from "vite"

/** Before the journeys: the client as it stands now, unless VM_SITE_DIR names a built one. */
export default async function buildClient() {
  if (process.env.VM_SITE_DIR) return
  const folder = mkdtempSync(join(tmpdir(), "vm-site-"))
  process.env.VM_OUT_DIR = process.env.VM_SITE_DIR = folder
  await build({ configFile: "vite.config.ts", logLevel: "warn" })
  return () => rmSync(folder, { recursive: true, force: true })
}
