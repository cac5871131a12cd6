import type { ConfigReply } from "../contract/auth.ts"
import type { DisguisedAppsReply, PremiumStatus } from "../contract/premium.ts"
import { forbidden, notFound } from "./base/failure.ts"
import type { Service } from "./base/service.ts"
import { fileLimits } from "./chats/uploads.ts"

/** What every client asks of the service itself. */
export function info(app: Service) {
  const { http, options, accounts } = app

  http.open.get("/api/health", () => ({ ok: true }))
  http.open.get("/api/net/endpoints", ({ origin }) => {
    const { protocol, hostname } = new URL(origin)
    const mirrors = options.ports.map((port) => `${protocol}//${hostname}:${port}`)
    // Asked through a proxy, its own ports may be out of reach.
    return { ok: true, hosts: mirrors.includes(origin) ? mirrors : [origin] }
  })
  http.post("/api/net/report", () => {})
  http.open.get("/api/config", (): ConfigReply => ({ limits: fileLimits(app) }))

  /** The boot guard's report of a page that stayed blank. */
  http.open.post("/api/diag/client", ({ body }) => console.warn("[client]", body.kind, body.errs, body.url))

  http.get("/api/team/alerts", ({ user }) => {
    if (!user.staff) throw forbidden()
    return { total: 0 }
  })

  http.get(
    "/api/vlm/premium",
    ({ user }): PremiumStatus => ({
      active: user.staff === true || accounts.isPremium(user),
      until: user.premium_until ?? null,
      staff: user.staff === true,
    }),
  )
  // The disguised apps are not published here.
  http.get("/api/vlm/premium/apk", (): DisguisedAppsReply => ({ skins: { calculator: false, notes: false } }))
  http.get("/api/vlm/premium/apk-link", () => {
    throw notFound("Файл ещё не выложен")
  })
}
