import { generateRequestDetails, generateVAPIDKeys, type PushSubscription, type VapidKeys } from "web-push"
import type { PushPayload, PushTokenReply, VapidReply } from "../../contract/push.ts"
import { hashOf, newSecret } from "../base/accounts.ts"
import { badInput } from "../base/failure.ts"
import { type Service, shared } from "../base/service.ts"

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

const devicesOf = shared((app) => pushTokens(app).index(({ user_id }) => user_id))

/** Browsers drop their subscription when it changes. */
const vapidKeys = shared(
  ({ state }): VapidKeys => JSON.parse(state.secret("vapid_keys", () => JSON.stringify(generateVAPIDKeys()))),
)

const DAY = 24 * 3600

async function sendTo(app: Service, device: PushTokenRecord, payload: PushPayload) {
  const subscription: PushSubscription = JSON.parse(device.token)
  const { endpoint, method, headers, body } = generateRequestDetails(subscription, JSON.stringify(payload), {
    vapidDetails: { subject: "mailto:push@vellomirk.example", ...vapidKeys(app) },
    // A phone that wakes up later must not ring for a call that is over.
    TTL: payload.data?.type === "call" ? 30 : 7 * DAY,
    urgency: "high",
  })
  const request = { method, headers: headers as Record<string, string>, body: Uint8Array.from(body) }
  const { status } = await fetch(endpoint, { ...request, signal: AbortSignal.timeout(10_000) })
  if (status === 404 || status === 410) pushTokens(app).remove(device.id)
}

/**
 * Notifies the person's browsers; nobody waits for it. The phones' push services are not there, so their apps get
 * nothing.
 */
export function sendPush(app: Service, userId: number, makePayload: () => PushPayload) {
  const browsers = devicesOf(app)(userId).filter(({ platform }) => platform === "web")
  if (browsers.length === 0) return
  const payload = makePayload()
  for (const browser of browsers) sendTo(app, browser, payload).catch((error) => console.warn("[push]", String(error)))
}

export function push(app: Service) {
  const { http } = app
  const tokens = pushTokens(app)

  http.get("/api/push/vapid", (): VapidReply => ({ key: vapidKeys(app).publicKey }))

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
