import type { DisguisedAppsReply, PremiumStatus } from "../../contract/premium.ts"
import { notFound } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

export function premium({ http, accounts }: Service) {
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
