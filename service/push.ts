import { createECDH, randomBytes } from "node:crypto"
import type { PushTokenReply, VapidReply } from "../contract/push.ts"
import { badInput } from "./failure.ts"
import { textOf } from "./input.ts"
import type { Service } from "./service.ts"

const PLATFORMS = ["web", "android", "ios", "voip"]

/** Takes the devices' push tokens as a real service would, but sends no push: there is nobody to carry it. */
export function push({ http, state }: Service) {
  const secrets = state.table<{ id: string; value: string }>("secrets")
  const newKey = () => createECDH("prime256v1").generateKeys("base64url")

  http.get(
    "/api/push/vapid",
    (): VapidReply => ({
      // The same for ever: browsers drop their subscription when the key changes.
      key: (secrets.get("vapid") ?? secrets.put({ id: "vapid", value: newKey() })).value,
    }),
  )

  http.post("/api/push/token", ({ body }): PushTokenReply => {
    textOf(body.token, "ключ уведомлений", 4096)
    if (!PLATFORMS.includes(String(body.platform))) throw badInput("Неизвестная платформа")
    const buildsNotices = Array.isArray(body.caps) && body.caps.includes("nmsg")
    return buildsNotices ? { action_key: randomBytes(24).toString("base64url") } : {}
  })

  http.delete("/api/push/token", () => {})
}
