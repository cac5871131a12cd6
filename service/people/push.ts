import { createECDH } from "node:crypto"
import type { PushTokenReply, VapidReply } from "../../contract/push.ts"
import { hashOf, newSecret } from "../base/accounts.ts"
import { badInput } from "../base/failure.ts"
import type { Service } from "../base/service.ts"

interface PushTokenRecord {
  /** Hash of the token: one device has one row, whoever signs in there. */
  id: string
  token: string
  user_id: number
  session_id: string
  platform: string
  skin?: string
  caps?: string[]
  action_hash?: string
}

const PLATFORMS = ["web", "android", "ios", "voip"]

export const pushTokens = ({ state }: Service) => state.table<PushTokenRecord>("push_tokens")

/** Keeps the tokens of the devices. Nothing is sent: that takes the push services of the platforms. */
export function push(app: Service) {
  const { http, state } = app
  const tokens = pushTokens(app)
  const newKey = () => createECDH("prime256v1").generateKeys("base64url")

  // Browsers drop their subscription when the key changes.
  http.get("/api/push/vapid", (): VapidReply => ({ key: state.secret("vapid", newKey) }))

  http.post("/api/push/token", ({ user, session, body }): PushTokenReply => {
    const { token, platform, skin } = body
    if (typeof token !== "string" || !token || token.length > 4096) throw badInput("Нет токена уведомлений")
    if (!PLATFORMS.includes(String(platform))) throw badInput("Неизвестная платформа")
    const caps = Array.isArray(body.caps) ? body.caps.map(String) : undefined
    const actionKey = caps?.includes("nmsg") ? newSecret() : undefined
    tokens.put({
      id: hashOf(token),
      token,
      user_id: user.id,
      session_id: session.id,
      platform: String(platform),
      skin: typeof skin === "string" ? skin : undefined,
      caps,
      action_hash: actionKey && hashOf(actionKey),
    })
    return actionKey ? { action_key: actionKey } : {}
  })

  http.delete("/api/push/token", ({ user, body }) => {
    const id = hashOf(String(body.token))
    if (tokens.get(id)?.user_id === user.id) tokens.remove(id)
  })
}
