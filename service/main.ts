import { startService } from "./start.ts"

const port = Number(process.env.PORT || 8080)
const siteDir = process.env.VM_SITE_DIR || undefined
const site = process.env.VITE_SITE_ORIGIN || undefined

try {
  const service = await startService({ ports: [port], dataDir: process.env.VM_DATA_DIR || undefined, siteDir, site })
  console.log(`${siteDir ? "Vellomirk" : "The service, without the client"}: ${service.origins[0]}`)
  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    process.once(signal, async () => {
      await service.close()
      process.exit(0)
    })
  }
} catch (error) {
  const busy = (error as { code?: string }).code === "EADDRINUSE"
  console.error(busy ? `Port ${port} is in use. Choose another one with PORT.` : (error as Error).message)
  process.exit(1)
}
