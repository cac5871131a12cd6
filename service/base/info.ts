import type { AppVersionInfo } from "../../contract/app-version.ts"
import type { Service } from "./service.ts"

/** How clients find the service and tell it what went wrong. */
export function info({ http, options }: Service) {
  http.open.get("/api/health", () => ({ ok: true }))
  http.open.get("/api/net/endpoints", ({ origin }) => {
    const { protocol, hostname } = new URL(origin)
    const mirrors = options.ports.map((port) => `${protocol}//${hostname}:${port}`)
    // Asked through a proxy, its own ports may be out of reach.
    return { ok: true, hosts: mirrors.includes(origin) ? mirrors : [origin] }
  })
  http.post("/api/net/report", () => {})

  // Without a name: every local build has the same number.
  http.open.get("/api/app/version", (): AppVersionInfo => ({ code: 1, name: "", notes: [], min_code: 0 }))

  /** The boot guard's report of a page that stayed blank. */
  http.open.post("/api/diag/client", ({ body }) => console.warn("[client]", body.kind, body.errs, body.url))
}
