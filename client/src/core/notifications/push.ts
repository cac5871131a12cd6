import type { PushTokenReply, PushTokenRequest, VapidReply } from "@contract/push.ts"
import { latest, withTimeout } from "../base/async.ts"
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

/** A request on the way there was lost: the server may not know how to reach this device. */
let isLost = false

export async function sendPushToken(body: PushTokenRequest): Promise<PushTokenReply> {
  try {
    return await api<PushTokenReply>("/api/push/token", { method: "POST", body })
  } catch (error) {
    isLost = true
    throw error
  }
}

/** False once a try to subscribe has failed: the permission alone brings no notifications. */
export let webPushReached = true

const WORKER_MS = 8000
/** The browser's own push service may be out of reach; some browsers then never answer. */
const SUBSCRIBE_MS = 20_000

let unsubscribed: Promise<unknown> = Promise.resolve()

async function endNativePush(): Promise<void> {
  const push = pushPlugin()
  await tell(() => push?.removeAllDeliveredNotifications())
  // Not every shell knows `unregister`.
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

const begin = latest()
onAccountWipe(begin.stop)

/** True when the server can reach this browser. Only with `ask` may it ask for permission. */
export async function subscribeWebPush({ ask = false } = {}): Promise<boolean> {
  let reached = false
  try {
    let state = webPushState()
    if (state === "default" && ask) state = await Notification.requestPermission()
    if (state !== "granted") return false

    const subscribed = subscribe()
    subscribed.catch(() => {
      isLost = true
    })
    await withTimeout(navigator.serviceWorker.ready, WORKER_MS).catch(() => {
      throw new Error("Браузер ещё загружает приложение — уведомления включатся сами, когда он закончит")
    })
    reached = await subscribed
    return reached
  } finally {
    webPushReached = reached
  }
}

/** On a slow phone or a bad line the worker comes long after the app: it is waited for as long as that takes. */
async function subscribe(): Promise<boolean> {
  const isLatest = begin()
  const worker = await navigator.serviceWorker.ready
  if (!isLatest()) return false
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
  webPushReached = true
  return true
}

/** Run at every sign-in; always resolves. */
export async function initPush(): Promise<void> {
  isLost = false
  try {
    if (isNative) {
      await unsubscribed
      await (await import("./native-push.ts")).startNativePush()
    } else await subscribeWebPush()
  } catch (error) {
    if (isNative) console.warn("[push] init failed", (error as Error).message)
  }
}

/** With the connection back, what was lost is sent again: else nobody could call before the next start. */
export function retryPush(): void {
  if (isLost) void initPush()
}
