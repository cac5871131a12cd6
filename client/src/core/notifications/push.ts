import type { PushTokenReply, PushTokenRequest, VapidReply } from "@contract/push.ts"
import { withTimeout } from "../base/async.ts"
import { base64, base64url } from "../base/crypto.ts"
import { isDesktop, isIOS, isNative, isStandalone } from "../base/platform.ts"
import { onAccountWipe } from "../base/wipe.ts"
import { pushPlugin } from "../native/notifications.ts"
import { tell } from "../native/plugin.ts"
import { api } from "../net/api.ts"

type WebPushState = "unsupported" | "install" | "default" | "granted" | "denied"

const webPushSupported = () => "serviceWorker" in navigator && "PushManager" in window && "Notification" in window

/** Whether this browser gets notifications, or what stands in the way. */
export function webPushState(): WebPushState {
  if (isNative || isDesktop) return "unsupported"
  // Asked first: a tab on an iPhone has no push manager at all, the installed app has one.
  if (isIOS && !isStandalone) return "install"
  return webPushSupported() ? Notification.permission : "unsupported"
}

export const sendPushToken = (body: PushTokenRequest): Promise<PushTokenReply> =>
  api<PushTokenReply>("/api/push/token", { method: "POST", body })

/** False once a try to subscribe has failed: the permission alone brings no notifications. */
export let webPushReached = true

/** The browser's own push service may be out of reach; some browsers then never answer. */
const SUBSCRIBE_MS = 20_000

let unsubscribed: Promise<unknown> = Promise.resolve()

async function endNativePush(): Promise<void> {
  const push = pushPlugin()
  await tell(() => push?.removeAllDeliveredNotifications())
  // Not every shell has it.
  await tell(() => push?.unregister())
}

async function endWebPush(): Promise<void> {
  const worker = await navigator.serviceWorker.getRegistration()
  for (const notice of (await worker?.getNotifications()) ?? []) notice.close()
  await (await worker?.pushManager.getSubscription())?.unsubscribe()
}

// The next person here must not see who writes, and after a sign-out without a connection the server goes on sending.
onAccountWipe(() => {
  const end = isNative ? endNativePush : webPushState() === "granted" && endWebPush
  if (end) unsubscribed = withTimeout(end(), SUBSCRIBE_MS).catch(() => {})
})

/** True when the server can reach this browser. Only with `ask` may it ask for permission. */
export async function subscribeWebPush({ ask = false } = {}): Promise<boolean> {
  let reached = false
  try {
    reached = await subscribe(ask)
    return reached
  } finally {
    webPushReached = reached
  }
}

async function subscribe(ask: boolean): Promise<boolean> {
  let state = webPushState()
  if (state === "default" && ask) state = await Notification.requestPermission()
  if (state !== "granted") return false

  const worker = await withTimeout(navigator.serviceWorker.ready, 8000).catch(() => {
    throw new Error("service worker not ready")
  })
  const { key } = await api<VapidReply>("/api/push/vapid")
  if (!key) return false
  await unsubscribed

  let subscription = await worker.pushManager.getSubscription()
  const usedKey = subscription?.options.applicationServerKey
  if (subscription && usedKey && base64url.enc(new Uint8Array(usedKey)) !== key) {
    await subscription.unsubscribe().catch(() => {})
    subscription = null
  }
  const options = { userVisibleOnly: true, applicationServerKey: base64.dec(base64url.toStd(key)) }
  subscription ??= await withTimeout(worker.pushManager.subscribe(options), SUBSCRIBE_MS).catch((cause) => {
    throw new Error("Служба уведомлений браузера не отвечает, попробуйте позже", { cause })
  })
  await sendPushToken({ token: JSON.stringify(subscription), platform: "web" })
  return true
}

/** Run at every sign-in; always resolves. */
export async function initPush(): Promise<void> {
  try {
    if (isNative) {
      await unsubscribed
      await (await import("./native-push.ts")).startNativePush()
    } else await subscribeWebPush()
  } catch (error) {
    if (isNative) console.warn("[push] init failed", (error as Error).message)
  }
}
